import { foldLetters } from '#domain/search-text.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import type { SettingsPlace } from '#core/addresses.ts';

/** Single settings, for people who know what they want but not where it is. */
export const subjects = [
  { id: 'logo', tab: 'company' },
  { id: 'address', tab: 'company' },
  { id: 'account', tab: 'company' },
  { id: 'currency', tab: 'company' },
  { id: 'template', tab: 'invoices', subtab: 'invoice-style' },
  { id: 'signature', tab: 'invoices', subtab: 'invoice-style' },
  { id: 'numbers', tab: 'invoices', subtab: 'numbering' },
  { id: 'colleague', tab: 'access', subtab: 'users' },
  { id: 'rights', tab: 'access', subtab: 'roles' },
  { id: 'changes', tab: 'access', subtab: 'audit-logs' },
  { id: 'signIns', tab: 'access', subtab: 'security-events' },
  { id: 'articles', tab: 'catalogue', subtab: 'sellables' },
  { id: 'buyers', tab: 'catalogue', subtab: 'partners' },
  { id: 'retention', tab: 'archive', subtab: 'groups' },
  { id: 'storages', tab: 'archive', subtab: 'storages' },
  { id: 'disposal', tab: 'archive', subtab: 'zapisnici' },
  { id: 'internalActs', tab: 'archive', subtab: 'internal-acts' },
  { id: 'registryBook', tab: 'archive', subtab: 'archive-settings' },
  { id: 'mailboxes', tab: 'email', subtab: 'inboxes' },
  { id: 'mailTemplate', tab: 'email', subtab: 'email-templates' },
  { id: 'mailSignature', tab: 'email', subtab: 'email-signatures' },
  { id: 'integrations', tab: 'integrations' },
  { id: 'apiKeys', tab: 'api', subtab: 'api-keys' },
  { id: 'webhooks', tab: 'api', subtab: 'webhooks' },
  { id: 'apiUsage', tab: 'api', subtab: 'api-usage' },
  { id: 'backup', tab: 'export' }
] as const satisfies (SettingsPlace & { id: string })[];

export type Subject = (typeof subjects)[number];

/** Every word that was typed begins a word of the setting's name, or of what else people call it. */
export function findSubjects(
  typed: string,
  translate: (key: PlainMessageKey) => string,
  known: readonly Subject[] = subjects
) {
  const wanted = foldLetters(typed).split(/\s+/).filter(Boolean);
  return known.filter(({ id }) => {
    const words = foldLetters(
      `${translate(`settings.subjects.${id}`)} ${translate(`settings.everydayWords.${id}`)}`
    ).split(/[\s,]+/);
    return wanted.every((start) => words.some((word) => word.startsWith(start)));
  });
}
