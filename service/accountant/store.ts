import type {
  AccountantDeliveryRule,
  AccountantReviewStatus,
  DeliveryDocType,
  DeliverySchedule,
  DeliverySourceKind
} from '#contract/accountant-delivery.ts';
import { nextDelivery } from '#domain/delivery-schedule.ts';
import type { Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { timeZone } from '../core/days.ts';
import { mayKnow, nameFor, visitOf } from '../drive/nodes.ts';
import { membersOf } from '../notifications/receivers.ts';
import './tables.ts';

export type Destination = {
  require_review: boolean;
  send_to_linked: boolean;
  extra_emails: string[];
  schedule: DeliverySchedule;
};

export const usualDestination: Destination = {
  require_review: true,
  send_to_linked: true,
  extra_emails: [],
  schedule: { type: 'weekly', weekdays: [1], day_of_month: 1, hour: 8 }
};

export type RuleRow = {
  id: string;
  company_id: string;
  created_by: string | null;
  name: string;
  source_kind: DeliverySourceKind;
  doc_types: string;
  folder_id: string | null;
  is_enabled: number;
  paused_reason: AccountantDeliveryRule['paused_reason'];
  preferences_version: number;
  destination: string;
  /** Of the accountant, as whoever answers for the rule knew them. */
  known_addresses: string;
  version: number;
};

export type ItemRow = {
  id: string;
  company_id: string;
  rule_id: string;
  name: string;
  doc_type: DeliveryDocType;
  doc_id: string;
  status: AccountantReviewStatus;
  reason: string;
  recipients: string;
  reviewed_hash: string | null;
  created_at: string;
};

export const destinationOf = ({ destination }: Pick<RuleRow, 'destination'>) =>
  JSON.parse(destination) as Destination;
export const scheduleOf = (rule: RuleRow) => JSON.stringify(destinationOf(rule).schedule);
export const docTypesOf = ({ doc_types: types }: RuleRow) => JSON.parse(types) as DeliveryDocType[];

export const findRule = (db: Database, id: string) =>
  db.one<RuleRow>('SELECT * FROM delivery_rules WHERE id = :id', { id });

/** The accountant firm of a company: its own address, else those of its administrators. */
export function linkedAddresses(db: Database, companyId: string) {
  const firm = db.one<{ id: string; name: string; email: string }>(
    `SELECT companies.id, companies.name, coalesce(companies.email, '') AS email
     FROM accountant_clients JOIN companies ON companies.id = accountant_id
     WHERE client_id = :companyId AND accountant_clients.ended_at IS NULL ORDER BY since DESC LIMIT 1`,
    { companyId }
  );
  if (!firm) return { firm_id: null, firm_name: '', linked: [] };
  const administrators = () =>
    db
      .all<{ email: string }>('SELECT email FROM users WHERE id IN (SELECT value FROM json_each(:ids))', {
        ids: JSON.stringify(membersOf(db, firm.id, { mayDo: ['settings-access'] }))
      })
      .map(({ email }) => email);
  return { firm_id: firm.id, firm_name: firm.name, linked: firm.email ? [firm.email] : administrators() };
}

/** Where a rule sends now. */
export function recipientsOf(db: Database, rule: RuleRow) {
  const { send_to_linked: toLinked, extra_emails: extra } = destinationOf(rule);
  const all = [...(toLinked ? linkedAddresses(db, rule.company_id).linked : []), ...extra];
  return [...new Map(all.map((email) => [email.toLowerCase(), email])).values()];
}

/** To whom the company has agreed that a document goes. */
export const addressesOf = ({ recipients }: ItemRow) => JSON.parse(recipients) as string[];

/** Whoever makes, changes or starts a rule agrees to where the accountant's documents go now. */
export const agreement = (db: Database, companyId: string) => ({
  known_addresses: JSON.stringify(linkedAddresses(db, companyId).linked)
});

/** Why a rule leads nowhere, or elsewhere than agreed: the accountant's firm changes its addresses by itself. */
export function changeOf(db: Database, rule: RuleRow) {
  if (!rule.is_enabled) return '';
  if (recipientsOf(db, rule).length === 0) return 'NO_RECIPIENT';
  const known = JSON.parse(rule.known_addresses) as string[];
  const isAgreed =
    !destinationOf(rule).send_to_linked ||
    linkedAddresses(db, rule.company_id).linked.every((email) => known.includes(email));
  return isAgreed ? '' : 'ADDRESS_CHANGED';
}

export const includesAddress = (emails: string[], email: string) =>
  emails.some((one) => one.toLowerCase() === email.toLowerCase());

/** The same people, in whatever order. */
export const areSame = (one: string[], other: string[]) =>
  one.length === other.length && one.every((email) => other.includes(email));

type Reader = { db: Database; caller: Caller; now: string };

export function showRule(reader: Reader, rule: RuleRow): AccountantDeliveryRule {
  const { db } = reader;
  // It is paused once something comes for it.
  const change = changeOf(db, rule);
  const recipients = recipientsOf(db, rule);
  // The company has an accountant again, to whom nobody has agreed yet.
  const isFound = !change && rule.paused_reason === 'NO_RECIPIENT' && recipients.length > 0;
  return {
    id: rule.id,
    version: rule.version,
    name: rule.name,
    source_kind: rule.source_kind,
    doc_types: docTypesOf(rule),
    folder_id: rule.folder_id,
    folder_name: rule.folder_id ? nameFor(visitOf(reader), Number(rule.folder_id)) : '',
    is_enabled: Boolean(rule.is_enabled) && !change,
    paused_reason: change || (isFound ? 'ADDRESS_CHANGED' : rule.paused_reason),
    preferences_version: rule.preferences_version,
    ...destinationOf(rule),
    recipients
  };
}

type Named = { name: string; doc_type: DeliveryDocType; doc_id: string };

/** What a document is called, for whoever may see it. */
export const nameOfDocument = (
  reader: Reader,
  companyId: string,
  { name, doc_type: type, doc_id: id }: Named
) => (type !== 'drive_file' || mayKnow(visitOf(reader), { companyId, nodeId: Number(id) }) ? name : '');

export const listRules = (db: Database, companyId: string) =>
  db.all<RuleRow>('SELECT * FROM delivery_rules WHERE company_id = :companyId ORDER BY rowid', { companyId });

/** When a rule sends next; those that don't wait gather for a minute. */
export const dueTime = (rule: RuleRow, now: string) =>
  nextDelivery(destinationOf(rule).schedule, now, timeZone) ??
  new Date(Date.parse(now) + 60_000).toISOString();
