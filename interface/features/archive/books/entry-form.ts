/*
 * Turns an archive book's entries into editable text and back into what the server takes. A blank
 * form comes from newEntry and a stored one from formOf, while takeType lays a document type's
 * rule over either. On saving, findFault names the first field at fault, read converts the text,
 * and send adds or edits depending on whether the form has an id. The book passed in carries the
 * request and is reloaded afterwards.
 */
import {
  addBookEntry,
  editBookEntry,
  getBookEntry,
  type ArchiveBookEntry,
  type EntryForm as Entry,
  type TranscriptIssue
} from '#contract/archive-books.ts';
import type { DocumentType } from '#contract/company.ts';
import { choiceOf, ruleOf, type RetentionChoice } from '#domain/retention.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { readTypedNumber, writeTypedNumber } from '#core/typed-number.ts';
import { archiveFailures } from '../failures.ts';
import type { OpenBook } from './book.svelte.ts';

/** As it is typed; a choice of nothing is "". */
export type EntryForm = Record<
  | 'id'
  | 'datum_upisa'
  | 'godina_nastanka'
  | 'sadrzaj'
  | 'sadrzaj_id'
  | 'klasifikaciona_oznaka'
  | 'condition'
  | 'broj_saglasnosti'
  | 'kolicina'
  | 'kolicina_jedinica'
  | 'extension'
  | 'adresa'
  | 'lokacija'
  | 'skladiste'
  | 'napomena'
  | 'zapisnik_id'
  | 'document_id',
  string
> & { retention: RetentionChoice | ''; elektronski: '0' | '1'; velicina: number; version?: number };

/**
 * Retention starts empty, which findFault refuses, so somebody has to choose it. The date of entry
 * starts as the local day, the unit as 'kom'.
 */
export const newEntry = (year: number): EntryForm => ({
  id: '',
  datum_upisa: localDay(),
  godina_nastanka: String(year),
  sadrzaj: '',
  sadrzaj_id: '',
  klasifikaciona_oznaka: '',
  retention: '',
  condition: '',
  broj_saglasnosti: '',
  kolicina: '',
  kolicina_jedinica: 'kom',
  elektronski: '0',
  extension: '',
  velicina: 0,
  adresa: '',
  lokacija: '',
  skladiste: '',
  napomena: '',
  zapisnik_id: '',
  document_id: ''
});

/**
 * The counterpart of read: numbers become text, the kind and months of retention become one
 * choice, and a missing zapisnik_id or document_id becomes "". The version is kept because send
 * returns it with an edit.
 */
export const formOf = (entry: ArchiveBookEntry): EntryForm => ({
  id: entry.id,
  datum_upisa: entry.datum_upisa,
  godina_nastanka: String(entry.godina_nastanka),
  sadrzaj: entry.sadrzaj,
  sadrzaj_id: entry.sadrzaj_id,
  klasifikaciona_oznaka: entry.klasifikaciona_oznaka,
  retention: choiceOf({ kind: entry.rok_cuvanja_tip, months: entry.rok_cuvanja }),
  condition: entry.rok_cuvanja_uslov,
  broj_saglasnosti: entry.broj_saglasnosti,
  kolicina: writeTypedNumber(entry.kolicina),
  kolicina_jedinica: entry.kolicina_jedinica,
  elektronski: entry.elektronski ? '1' : '0',
  extension: entry.extension,
  velicina: entry.velicina,
  adresa: entry.adresa,
  lokacija: entry.lokacija,
  skladiste: entry.skladiste,
  napomena: entry.napomena,
  zapisnik_id: entry.zapisnik_id ?? '',
  document_id: entry.document_id ?? '',
  version: entry.version
});

/** Where an issue of the transcript is corrected. */
export const fieldOf: Record<TranscriptIssue, keyof EntryForm> = {
  code: 'klasifikaciona_oznaka',
  retention: 'retention',
  quantity: 'kolicina',
  place: 'lokacija',
  signature: 'document_id'
};

/** The type's rule; what the type doesn't say stays as it was typed. */
export function takeType(form: EntryForm, type: DocumentType) {
  form.sadrzaj_id = type.id;
  form.sadrzaj = type.name;
  // Set without a fallback, unlike the three fields below: the retention chosen before gives way
  // to the type's.
  form.retention = choiceOf({ kind: type.rok_cuvanja_tip, months: type.save_duration });
  // An empty string from the type is falsy, so the form's own text stays. With a type whose code
  // is '' and whose approval is '86/2024', a form with the code 'II-3' keeps 'II-3' and gets
  // '86/2024'.
  form.condition = type.rok_cuvanja_uslov || form.condition;
  form.klasifikaciona_oznaka = type.klasifikaciona_oznaka || form.klasifikaciona_oznaka;
  form.broj_saglasnosti = type.broj_saglasnosti || form.broj_saglasnosti;
}

/**
 * Makes the request's fields from a form that findFault has passed. The fallbacks for an empty
 * retention and an unreadable quantity give the types a value; findFault stops such forms.
 */
function read(form: EntryForm): Entry {
  // These four must not slip into the body through the spread: the id goes into the address, send
  // adds the version for an edit, and retention with its condition becomes the three rok_cuvanja
  // fields.
  const { id: _id, version: _version, retention, condition, ...fields } = form;
  const rule = retention
    ? ruleOf(retention, condition)
    : { kind: 'YEARS' as const, months: 0, condition: '' };
  // The spread comes first so that the converted values replace the typed ones of the same name.
  // An empty zapisnik_id or document_id goes out as null, undoing what formOf did.
  return {
    ...fields,
    godina_nastanka: Number(form.godina_nastanka),
    rok_cuvanja: rule.months,
    rok_cuvanja_tip: rule.kind,
    rok_cuvanja_uslov: rule.condition,
    kolicina: readTypedNumber(form.kolicina) ?? 0,
    elektronski: form.elektronski === '1' ? 1 : 0,
    zapisnik_id: form.zapisnik_id || null,
    document_id: form.document_id || null
  };
}

/**
 * Accepts 1900 to 2199. Spaces around the year pass here, and Number ignores them in read, too: '
 * 2025 ' is sent as 2025.
 */
const isYear = (text: string) => /^(19|20|21)\d\d$/.test(text.trim());

/**
 * The little that the form needs of an open book: its id for adding, ask for the request under
 * way, and reload once it is saved.
 */
type Book = Pick<OpenBook, 'id' | 'ask' | 'reload'>;

/**
 * The blank's year 0 is no valid year, so whoever opens the form for a new entry must bring one
 * made by newEntry with the real year.
 */
export const entryForm = (book: Book) =>
  new DialogForm<EntryForm>(newEntry(0), {
    // Checks run in this order and stop at the first fault, so one field is named at a time.
    findFault: (form) => {
      if (!form.sadrzaj.trim()) return { field: 'sadrzaj', text: 'forms.requiredField' };
      if (!form.datum_upisa) return { field: 'datum_upisa', text: 'forms.requiredField' };
      if (!isYear(form.godina_nastanka)) return { field: 'godina_nastanka', text: 'archive.yearFault' };
      if (!form.retention) return { field: 'retention', text: 'forms.requiredField' };
      // Zero passes; a negative number and text that can't be read as a number don't.
      const quantity = readTypedNumber(form.kolicina);
      return quantity === undefined || quantity < 0
        ? { field: 'kolicina', text: 'archive.quantityFault' }
        : undefined;
    },
    send: (form, operation_id) => {
      const body = { ...read(form), operation_id };
      // An empty id means a new entry, which needs the book's id in its address; an existing one
      // is addressed by its own id and carries the version it was read with.
      const sent = form.id
        ? apiClient.call(editBookEntry, {
            params: { entryId: form.id },
            body: { ...body, version: form.version }
          })
        : apiClient.call(addBookEntry, { params: { bookId: book.id }, body });
      return book.ask(sent);
    },
    failures: archiveFailures,
    // This id is the form's, still empty after adding, which is how the two messages are told
    // apart.
    done: ({ id }) => {
      reportSuccess(id ? 'success.updated' : 'success.added');
      return book.reload();
    },
    record: {
      // Reads the stored entry through formOf, so it has the same shape as the form being edited.
      read: async ({ id: entryId }) => formOf(await apiClient.call(getBookEntry, { params: { entryId } })),
      labels: {
        sadrzaj: 'archive.content',
        datum_upisa: 'archive.entryDate',
        godina_nastanka: 'archive.creationYear',
        klasifikaciona_oznaka: 'archive.classificationCode',
        broj_saglasnosti: 'archive.approvalNumber',
        retention: 'archive.retention',
        condition: 'archive.retentionConditionLabel',
        kolicina: 'archive.documentQuantity',
        kolicina_jedinica: 'archive.unitOfQuantity',
        elektronski: 'archive.kind',
        extension: 'archive.extension',
        adresa: 'archive.address',
        lokacija: 'archive.location',
        skladiste: 'archive.storage',
        napomena: 'archive.note',
        document_id: 'archive.linkedDocument',
        zapisnik_id: 'archive.recordNumber'
      }
    }
  });
