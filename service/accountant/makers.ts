import type { DeliverySourceKind } from '#contract/accountant-delivery.ts';
import { holdsAny, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { findTarget, visitOf } from '../drive/nodes.ts';
import { findFilingPlace } from './filing.ts';
import { takesMailOf } from './mail-sources.ts';
import { pauseIfChanged } from './pausing.ts';
import { catchUp, redirect, resume } from './queue.ts';
import { agreement, changeOf, findRule, listRules, type RuleRow } from './store.ts';

export type Call = { db: Database; caller: Caller; company: CompanyAccess; now: string };

type Source = { id?: string; source_kind: DeliverySourceKind; folder_id: string | null };

/**
 * Who may answer for a rule: whoever could do by hand what it does. A rule that seems to be on must get something, so its
 * folder has to be there, and its inbox has to be the caller's.
 */
export function refuseSource(
  call: Call,
  { id = '', source_kind: kind, folder_id: folderId }: Source,
  isOn: boolean
) {
  if (kind === 'drive_folder') {
    if (!folderId) throw new Refusal(422, 'FOLDER_REQUIRED', 'Choose a folder');
    // What lies in another company's folder, only that company sends by itself.
    if (findTarget(visitOf(call), folderId).workspace.company_id !== call.company.id)
      throw new Refusal(422, 'FOLDER_NOT_OWN', 'This folder belongs to another company');
  }
  if (!isOn) return;
  if (kind === 'email' && !takesMailOf(call, id))
    throw new Refusal(409, 'INBOX_REQUIRED', 'This rule takes no mail of yours');
  if (kind === 'email' || kind === 'manual') findFilingPlace(visitOf(call), call.company.id);
}

export function mayAnswerFor(call: Call, rule: RuleRow) {
  if (!holdsAny(call.company.permissions, ['settings-access'])) return false;
  try {
    refuseSource(call, rule, true);
    return true;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

/**
 * The company has another accountant, or none. Rules go on in the name of whoever has decided that, where he may answer
 * for them; the others wait until somebody agrees. What rested without him goes on when the company takes the same one back.
 */
export function followAccountant(db: Database, companyId: string, by?: Call) {
  for (const rule of listRules(db, companyId)) {
    const isBack = rule.paused_reason === 'NO_RECIPIENT' && !changeOf(db, { ...rule, is_enabled: 1 });
    if (by && isBack) {
      redirect(db, rule.id);
      resume(db, rule);
      continue;
    }
    const isElsewhere = changeOf(db, rule) === 'ADDRESS_CHANGED';
    if (by && isElsewhere && mayAnswerFor(by, rule))
      db.update('delivery_rules', rule.id, {
        ...agreement(db, companyId),
        created_by: userIdOf(by.caller),
        version: rule.version + 1
      });
    const now = findRule(db, rule.id)!;
    if (!pauseIfChanged(db, now)) catchUp(db, now);
  }
}
