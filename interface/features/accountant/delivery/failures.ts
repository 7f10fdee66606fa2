/*
 * Translates the refusals of the delivery service into message keys, shared by the forms and by
 * the actions on rules and queue items, so that the same code reads the same wherever it turns up.
 */
import type { FailureTexts } from '#core/failures.ts';

export const deliveryFailures = {
  DESTINATION_CHANGED: 'accountantCenter.destinationChanged',
  ITEM_CHANGED: 'accountantCenter.itemChanged',
  FILE_HIDDEN: 'accountantCenter.notSeen',
  FILE_CHANGED: 'accountantCenter.fileChanged',
  IN_TRASH: 'accountantCenter.folderTrashed',
  FOLDER_NOT_OWN: 'accountantCenter.folderNotOwn',
  RECIPIENT_REQUIRED: 'accountantCenter.recipientRequired',
  WEEKDAY_REQUIRED: 'accountantCenter.weekdayRequired',
  FOLDER_REQUIRED: 'accountantCenter.folderRequired',
  INBOX_REQUIRED: 'accountantCenter.inboxRequired',
  RULE_CLOSED: 'accountantCenter.ruleClosed'
} satisfies FailureTexts;
