/*
 * Turns the fields of one book entry into text, both for the cells of a table and for an export of
 * the whole book. The cell functions give a short text and, when there is more to tell, a popover
 * with one labelled line for each filled field. The export has no popovers, so its columns put
 * those details into the value itself. Labels and values are functions, so translations are looked
 * up when a column is used and not when the module loads.
 */
import type { ArchiveBookEntry } from '#contract/archive-books.ts';
import { formatDate, formatNumber, formatSize } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { retentionText } from '#core/retention-words.ts';
import { unitText } from './quantity.ts';

/**
 * The trim removes the space that stays behind when the unit comes out empty.
 */
export const quantityText = ({ kolicina, kolicina_jedinica: unit }: ArchiveBookEntry) =>
  `${formatNumber(kolicina)} ${unitText(kolicina, unit)}`.trim();

/**
 * Stands in the export columns as it is, where it also gets the row's place as a second argument
 * and ignores it.
 */
export const retentionOf = (entry: ArchiveBookEntry) =>
  retentionText(entry.rok_cuvanja_tip, entry.rok_cuvanja, entry.rok_cuvanja_uslov);

/** Where files came from: the system itself, unless another one is named. */
export const sourceText = ({ izvor }: ArchiveBookEntry) => izvor || translate('archive.electronic');

/**
 * Either half may be missing: a number without a day gives the number alone, with no comma after
 * it.
 */
export const recordText = ({ zapisnik_broj: number, zapisnik_datum: day }: ArchiveBookEntry) =>
  [number, day && formatDate(day)].filter(Boolean).join(', ');

export function placeCell(entry: ArchiveBookEntry) {
  const { adresa, lokacija, skladiste, elektronski, izvor } = entry;
  // A named source is the whole answer for electronic material, so address, location and storage
  // are left out even when filled.
  if (elektronski && izvor) return { text: sourceText(entry) };
  const lines = [
    adresa && `${translate('archive.address')}: ${adresa}`,
    lokacija && `${translate('archive.location')}: ${lokacija}`,
    skladiste && `${translate('archive.storage')}: ${skladiste}`
  ].filter(Boolean);
  // The closest place wins: with an address and a storage but no location, the cell shows the
  // storage, and the popover lists both. Electronic material reaching this line has no named
  // source, so it gets the general word, and its address shows only in the popover.
  const place = skladiste || lokacija || (elektronski ? sourceText(entry) : adresa || '-');
  return { text: place, popover: lines.join('\n') || undefined };
}

export function quantityCell(entry: ArchiveBookEntry) {
  const lines = entry.elektronski
    ? [
        entry.extension && `${translate('archive.extension')}: ${entry.extension}`,
        entry.velicina > 0 && `${translate('archive.size')}: ${formatSize(entry.velicina)}`
      ].filter(Boolean)
    : [];
  return { text: quantityText(entry), popover: lines.join('\n') || undefined };
}

/** The columns of the book as the law names them, for the whole book at once. */
export const exportColumns: [
  label: () => string,
  value: (entry: ArchiveBookEntry, place: number) => string | number
][] = [
  [() => translate('archive.serialNumber'), ({ redni_broj: number }, place) => number || place],
  [() => translate('archive.entryDate'), ({ datum_upisa: day }) => formatDate(day)],
  [() => translate('archive.creationYear'), ({ godina_nastanka: year }) => year],
  [() => translate('archive.content'), ({ sadrzaj }) => sadrzaj],
  [() => translate('archive.classificationCode'), ({ klasifikaciona_oznaka: code }) => code],
  [() => translate('archive.retentionPeriodFromList'), retentionOf],
  [() => translate('archive.approvalNumberOnList'), ({ broj_saglasnosti: number }) => number],
  [
    () => translate('archive.documentQuantity'),
    (entry) => {
      // A size of 0 is dropped, so a "pdf" without a size adds just "(pdf)".
      const files = [entry.extension, entry.velicina > 0 && formatSize(entry.velicina)].filter(Boolean);
      return entry.elektronski && files.length > 0
        ? `${quantityText(entry)} (${files.join(', ')})`
        : quantityText(entry);
    }
  ],
  [
    () => translate('archive.storageLocation'),
    (entry) =>
      entry.elektronski
        ? sourceText(entry)
        : `${translate('archive.address')}: ${entry.adresa} ${translate('archive.location')}: ${entry.lokacija} ${translate('archive.storage')}: ${entry.skladiste}`
  ],
  [() => translate('archive.recordNumber'), recordText],
  [() => translate('archive.note'), ({ napomena }) => napomena]
];
