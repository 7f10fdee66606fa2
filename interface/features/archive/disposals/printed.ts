import type { ArchiveBookEntry } from '#contract/archive-books.ts';

// The record is for the Serbian archive, so its words are Serbian whatever language the page speaks, and units and
// years stand as the law's own form has them.

export function printedRetention({
  rok_cuvanja_tip: kind,
  rok_cuvanja: stored,
  rok_cuvanja_uslov: condition
}: Pick<ArchiveBookEntry, 'rok_cuvanja_tip' | 'rok_cuvanja' | 'rok_cuvanja_uslov'>) {
  if (kind === 'PERMANENT') return 'Trajno';
  if (kind === 'UNTIL_ARCHIVE_HANDOVER') return 'Do predaje nadležnom arhivu';
  if (kind === 'UNTIL_CONDITION') return condition || 'Uslovno';
  const months = Number(stored) || 0;
  if (months === 0) return 'Trajno';
  return months % 12 === 0 ? `${months / 12} godina` : `${months} meseci`;
}

/** The seven columns of a record of disposal. */
export function zapisnikItemRow(entry: ArchiveBookEntry) {
  const { elektronski, adresa, lokacija, skladiste, arhivska_knjiga_name: book } = entry;
  const unit = entry.kolicina_jedinica || (elektronski ? 'dokument' : 'kom');
  const place = [adresa, lokacija, skladiste].filter(Boolean).join(' / ') || '-';
  return [
    `${entry.redni_broj || '-'}/${entry.godina_nastanka || ''}${book ? `\n${book}` : ''}`,
    String(entry.godina_nastanka || ''),
    entry.sadrzaj || '',
    entry.klasifikaciona_oznaka || '',
    printedRetention(entry),
    `${entry.kolicina || 0} ${unit}`,
    elektronski ? 'Elektronski dokument' : place
  ];
}
