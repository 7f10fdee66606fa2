import type { AuditEntry } from '#contract/audit.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

type Subject = PlainMessageKey & `auditLogs.subjects.${string}`;

/** What a call changes, by its address; the first that fits counts. */
const subjects: [RegExp, Subject][] = [
  [/\/bank-accounts/, 'auditLogs.subjects.bankAccount'],
  [/\/(users|invitations)\b|\/(change|remove)\/user$/, 'auditLogs.subjects.member'],
  [/\/roles\b/, 'auditLogs.subjects.role'],
  [/\/exports$/, 'auditLogs.subjects.dataExport'],
  [/\/inventory\/warehouses/, 'auditLogs.subjects.warehouse'],
  [/\/inventory\//, 'auditLogs.subjects.stock'],
  [/\/invoice-style$/, 'auditLogs.subjects.invoiceStyle'],
  [/\/numbering$/, 'auditLogs.subjects.numbering'],
  [/\/invoice-template/, 'auditLogs.subjects.invoiceTemplate'],
  [/\/(incoming-)?invoices?\b/, 'auditLogs.subjects.invoice'],
  [/\/ap\//, 'auditLogs.subjects.payable'],
  [/^\/fiscal-receipts\//, 'auditLogs.subjects.receipt'],
  [/^\/company\/item/, 'auditLogs.subjects.article'],
  [/^\/company\/partner/, 'auditLogs.subjects.partner'],
  [/\/calendar\//, 'auditLogs.subjects.calendar'],
  [/\/notes\b/, 'auditLogs.subjects.note'],
  [/\/addresses/, 'auditLogs.subjects.address'],
  [/despatch|receipt-advice/, 'auditLogs.subjects.despatch'],
  [/\/delovodnik\b/, 'auditLogs.subjects.registry'],
  [/\/deadlines\//, 'auditLogs.subjects.deadline'],
  [
    /^\/archive\/|\/(archive-review|arhivska-knjiga|interni-ak|zapisnici|storage-|document-(sub)?groups)/,
    'auditLogs.subjects.archive'
  ],
  [/^\/drive\/(deleted-)?workspaces|^\/oauth\/google\//, 'auditLogs.subjects.drive'],
  [/^\/drive\//, 'auditLogs.subjects.file'],
  [/^\/share\//, 'auditLogs.subjects.share'],
  [/\/(sef|exchange)\b/, 'auditLogs.subjects.exchange'],
  [/\/notifications\b/, 'auditLogs.subjects.notifications'],
  [/\/(settings|logo|mine)$/, 'auditLogs.subjects.company']
];

const names = ['name', 'firm_name', 'title', 'username', 'invoice_number', 'storno_number'];

/** On what something was done, in the user's words, with the name that was sent along if there is one. */
export function auditSubject({ path, details }: Pick<AuditEntry, 'path' | 'details'>) {
  const subject = subjects.find(([pattern]) => pattern.test(path))?.[1];
  const sent = (typeof details === 'object' && details ? details : {}) as Record<string, unknown>;
  const name = names.map((key) => sent[key]).find((value) => typeof value === 'string' && value);
  return [subject ? translate(subject) : path, name].filter(Boolean).join(': ');
}

const technical = ['operation_id', 'version'];

/** What was sent, one line a value; nested records become paths such as "items.0.name". */
export function listDetails(value: unknown, path = ''): { name: string; value: string }[] {
  if (value === null || value === undefined || value === '') return [];
  if (typeof value !== 'object') {
    return [{ name: path, value: typeof value === 'string' ? value : JSON.stringify(value) }];
  }
  const told = Object.entries(value).filter(([key]) => !technical.includes(key));
  return told.flatMap(([key, inner]) => listDetails(inner, path ? `${path}.${key}` : key));
}
