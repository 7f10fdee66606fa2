/*
 * Holds the dialog in which an entry of the registry book is added or changed. newEntry and formOf
 * give it its fields in one common shape, and an empty id tells a new entry from a stored one. On
 * sending, what only the page needs is taken out, the file shrinks to its id, and the id decides
 * between adding and editing.
 */
import {
  addRegistryEntry,
  editRegistryEntry,
  getRegistryEntry,
  type DelovodnikEntry,
  type DelovodnikForm
} from '#contract/registry-book.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { archiveFailures } from '../failures.ts';

export type LinkedFile = { id: string; name: string };
export type EntryForm = Omit<DelovodnikForm, 'drive_node_id'> & {
  /** "" for a new entry. */
  id: string;
  /**
   * Goes back with a change just as it was read; a new entry has none.
   */
  version?: number;
  file?: LinkedFile;
  /** What the service has linked: its file isn't chosen by hand. */
  isFixed: boolean;
};

/** Something that has just arrived. */
export const newEntry = (year: number, own?: { name: string; pib: string } | null): EntryForm => ({
  id: '',
  isFixed: false,
  datum_prijema: localDay().startsWith(`${year}-`) ? localDay() : '',
  klasifikaciona_oznaka: '',
  sadrzaj: '',
  posiljalac_naziv: '',
  posiljalac_pib: '',
  primalac_naziv: own?.name ?? '',
  primalac_pib: own?.pib ?? '',
  rok_izvrsenja: '',
  izvrsilac: '',
  datum_razresenja: '',
  napomena: ''
});

/**
 * A document, an invoice or a receipt makes the entry fixed, but a drive node alone doesn't. The
 * file's name stays empty, because only its id is taken from the entry.
 */
export const formOf = (entry: DelovodnikEntry): EntryForm => ({
  id: entry.id,
  version: entry.version,
  file: entry.drive_node_id ? { id: entry.drive_node_id, name: '' } : undefined,
  isFixed: Boolean(entry.document_id || entry.invoice_id || entry.receipt_id),
  datum_prijema: entry.datum_prijema,
  klasifikaciona_oznaka: entry.klasifikaciona_oznaka,
  sadrzaj: entry.sadrzaj,
  posiljalac_naziv: entry.posiljalac_naziv,
  posiljalac_pib: entry.posiljalac_pib,
  primalac_naziv: entry.primalac_naziv,
  primalac_pib: entry.primalac_pib,
  rok_izvrsenja: entry.rok_izvrsenja,
  izvrsilac: entry.izvrsilac,
  datum_razresenja: entry.datum_razresenja,
  napomena: entry.napomena
});

/** An answer goes the other way. */
export function swapParties(form: EntryForm) {
  // Kept aside first, since the next two lines overwrite them. The form is changed in place.
  const { posiljalac_naziv, posiljalac_pib } = form;
  form.posiljalac_naziv = form.primalac_naziv;
  form.posiljalac_pib = form.primalac_pib;
  form.primalac_naziv = posiljalac_naziv;
  form.primalac_pib = posiljalac_pib;
}

/**
 * Starts with an entry whose day of receipt is today, but only if today falls in the given year:
 * in January 2027 a form for 2026 starts without a day.
 */
export const entryForm = (year: number, changed: () => unknown) =>
  new DialogForm<EntryForm>(newEntry(year), {
    // Spaces alone count as empty. No other field is required here.
    findFault: ({ sadrzaj }) =>
      sadrzaj.trim() ? undefined : { field: 'sadrzaj', text: 'forms.checkHighlighted' },
    // isFixed is picked out by name only to keep it from the fields that are sent. A missing file
    // is sent as null.
    send: ({ id, version, file, isFixed: _isFixed, ...fields }, operation_id) => {
      const body = { ...fields, drive_node_id: file?.id ?? null, operation_id };
      // The year goes along only with a new entry, the version only with a change.
      return id
        ? apiClient.call(editRegistryEntry, { params: { registryEntryId: id }, body: { ...body, version } })
        : apiClient.call(addRegistryEntry, { body: { ...body, year } });
    },
    failures: archiveFailures,
    done: ({ id }) => {
      reportSuccess(id ? 'success.updated' : 'success.added');
      return changed();
    },
    record: {
      // Gives the stored entry the shape of the form, whose field names the labels below use.
      read: async ({ id: registryEntryId }) =>
        formOf(await apiClient.call(getRegistryEntry, { params: { registryEntryId } })),
      labels: {
        sadrzaj: 'delovodnik.content',
        datum_prijema: 'delovodnik.receivedOn',
        klasifikaciona_oznaka: 'archive.classificationCode',
        posiljalac_naziv: 'delovodnik.sender',
        posiljalac_pib: 'delovodnik.senderPib',
        primalac_naziv: 'delovodnik.recipient',
        primalac_pib: 'delovodnik.recipientPib',
        izvrsilac: 'delovodnik.handler',
        rok_izvrsenja: 'delovodnik.due',
        datum_razresenja: 'delovodnik.resolvedOn',
        file: 'delovodnik.file',
        napomena: 'archive.note'
      }
    }
  });
