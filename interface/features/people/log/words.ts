import type { AuditEntry } from '#contract/audit.ts';
import { translate } from '#core/language.svelte.ts';
import { readDeed } from '#domain/audit-deed.ts';

/** On what something was done, in the user's words, with the name of that if there is one. */
export function auditSubject(entry: Pick<AuditEntry, 'path' | 'subject' | 'details'>) {
  const { kind, name } = readDeed(entry);
  return [kind ? translate(`auditLogs.subjects.${kind}`) : entry.path, name].filter(Boolean).join(': ');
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
