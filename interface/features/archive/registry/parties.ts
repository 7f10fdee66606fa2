import type { DelovodnikEntry } from '#contract/registry-book.ts';

type Own = { name: string; pib: string } | undefined | null;

/** An entry has two parties, of which one is nearly always the company itself. */
export function otherParty(entry: DelovodnikEntry, own: Own) {
  const isOwn = (name: string, pib: string) =>
    Boolean(own && ((pib && pib === own.pib) || (name && name === own.name)));
  const isSent = isOwn(entry.posiljalac_naziv, entry.posiljalac_pib);
  return { isSent, name: isSent ? entry.primalac_naziv : entry.posiljalac_naziv };
}
