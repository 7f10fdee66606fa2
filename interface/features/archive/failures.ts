/*
 * Maps failure codes of the archive's requests to the keys of the texts shown for them. The stores
 * and forms of the feature share this table; satisfies checks it against FailureTexts but keeps
 * the exact keys in its type.
 */
import type { FailureTexts } from '#core/failures.ts';

export const archiveFailures = {
  NAME_RESERVED: 'groups.nameReserved',
  SYSTEM_GROUP: 'errors.noPermission',
  NAME_TAKEN: 'storages.nameTaken',
  NOT_EMPTY: 'storages.notEmpty',
  BOOK_EXISTS: 'archive.bookExists',
  WAS_HANDED_OVER: 'archive.wasHandedOver',
  BOOK_HAS_ENTRIES: 'archive.bookHasEntries',
  YEAR_LOCKED: 'archive.yearLocked',
  YEAR_RUNNING: 'archive.yearRunning',
  NOT_READY: 'archive.notReady',
  TRANSCRIPT_OLD: 'archive.transcriptOld',
  ALREADY_REVIEWED: 'archive.alreadyReviewed',
  HAS_RECORD: 'archive.hasRecord',
  NOT_EXPIRED: 'zapisnici.notExpired',
  NUMBER_TAKEN: 'zapisnici.numberTaken',
  ALREADY_REGISTERED: 'delovodnik.alreadyRegistered',
  OTHER_YEAR: 'delovodnik.otherYear'
} satisfies FailureTexts;
