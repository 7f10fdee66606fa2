import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

const actionTexts: Record<string, PlainMessageKey> = {
  uploaded: 'driveLog.actions.uploaded',
  created: 'driveLog.actions.created',
  changed: 'driveLog.actions.changed',
  renamed: 'driveLog.actions.renamed',
  moved: 'driveLog.actions.moved',
  copied: 'driveLog.actions.copied',
  deleted: 'driveLog.actions.deleted',
  restored: 'driveLog.actions.restored',
  purged: 'driveLog.actions.purged',
  granted: 'driveLog.actions.granted',
  access_changed: 'driveLog.actions.access_changed',
  revoked: 'driveLog.actions.revoked',
  denied: 'driveLog.actions.denied',
  drive_created: 'driveLog.actions.drive_created',
  drive_restored: 'driveLog.actions.drive_restored',
  link_created: 'driveLog.actions.link_created',
  link_withdrawn: 'driveLog.actions.link_withdrawn',
  folder_shared: 'driveLog.actions.folder_shared',
  folder_mounted: 'driveLog.actions.folder_mounted',
  folder_detached: 'driveLog.actions.folder_detached',
  share_changed: 'driveLog.actions.share_changed',
  share_withdrawn: 'driveLog.actions.share_withdrawn'
};

/** What was done, or the service's own word for what nobody here knows yet. */
export function actionName(action: string) {
  const text = actionTexts[action];
  return text ? translate(text) : action;
}
