import Type, { type Static } from 'typebox';
import { retentionKinds } from '#domain/retention.ts';
import { ArchiveDocument } from './archive.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, nullable, OperationId, PageNumber, seen, Written } from './shapes.ts';

const Text = Type.String({ maxLength: 2000 });
const mayArchive = company.archive('archive-document');
const Year = Type.Integer({ minimum: 1900, maximum: 2200 });
/** No company had an archive book before. */
export const firstBookYear = 2020;

/** The register of what was archived of one year. Nothing in it changes by itself. */
export const ArchiveBook = Type.Object({
  id: Id,
  name: Type.String(),
  year: Year,
  /** The ids of the types whose documents belong into it, as JSON text. */
  document_types: Type.String(),
  entry_count: Type.Integer(),
  /** Entries that keep the book from being handed over. */
  blockers: Type.Integer(),
  /** Others that somebody should look at before. */
  warnings: Type.Integer(),
  /** Archived documents that belong into it and are in no entry yet. */
  unlisted: Type.Integer(),
  /** The day by which its transcript must be with the archive. */
  deadline: Day,
  /** Another one after each change of an entry. */
  state: Type.String(),
  /** The transcript was downloaded, and since then nothing has changed and nothing was archived. */
  is_downloaded: Type.Boolean(),
  /** Once the transcript is handed over, the year is locked. */
  submitted_at: nullable(Day),
  /** Ever: then it is never deleted, even if the year was opened again. */
  was_submitted: Type.Boolean(),
  /** Of what its form holds; its entries have their own. */
  version: Type.Integer()
});
export type ArchiveBook = Static<typeof ArchiveBook>;

const bookFields = {
  name: Type.String({ pattern: '\\S', maxLength: 300 }),
  year: Type.Integer({ minimum: firstBookYear, maximum: 2200 }),
  document_types: Type.String({ maxLength: 200_000 }),
  company_id: Id
};

export const listArchiveBooks = endpoint('GET', '/company/:companyId/arhivska-knjiga', {
  access: mayArchive,
  answer: Type.Array(ArchiveBook)
});
export const getArchiveBook = endpoint('GET', '/company/:companyId/arhivska-knjiga/:bookId', {
  access: mayArchive,
  answer: ArchiveBook
});
/** A year has one book: a second one is refused with BOOK_EXISTS. */
export const createArchiveBook = endpoint('POST', '/company/arhivska-knjiga', {
  access: mayArchive,
  body: Type.Object({ ...bookFields, operation_id: Type.Optional(OperationId) }),
  answer: ArchiveBook
});
export const updateArchiveBook = endpoint('PUT', '/company/arhivska-knjiga/:bookId', {
  access: mayArchive,
  body: Type.Object({ ...bookFields, ...seen }),
  answer: ArchiveBook
});
/** Refused with WAS_HANDED_OVER once it was, and with HAS_RECORD once something in it was disposed of. */
export const deleteArchiveBook = endpoint('DELETE', '/company/arhivska-knjiga/:bookId', {
  access: mayArchive,
  answer: Nothing
});
/** Brings the entries up to date with the archived documents, as a job. */
export const syncArchiveBook = endpoint('POST', '/company/arhivska-knjiga/sync', {
  access: mayArchive,
  body: Type.Object({ id: Id, company_id: Id }),
  answer: Type.Object({ job_id: Id })
});

/** What keeps a book from being handed over, and behind it what only deserves a look. */
export const transcriptIssues = ['code', 'retention', 'quantity', 'place', 'signature'] as const;
export const blockingIssues: readonly TranscriptIssue[] = ['code', 'retention', 'quantity'];
export type TranscriptIssue = (typeof transcriptIssues)[number];

/** An entry with the first thing that is wrong with it. */
export const TranscriptFixItem = Type.Object({
  id: Id,
  arhivska_knjiga_id: Id,
  issue: Type.Enum([...transcriptIssues]),
  redni_broj: Type.Integer(),
  sadrzaj: Type.String(),
  napomena: Type.String()
});
export type TranscriptFixItem = Static<typeof TranscriptFixItem>;

export const mostIssues = 1000;
export const listTranscriptIssues = endpoint('GET', '/company/:companyId/arhivska-knjiga/:bookId/prepis', {
  access: mayArchive,
  answer: Type.Array(TranscriptFixItem, { maxItems: mostIssues })
});
/** The transcript was written from the book in this state. */
export const keepTranscript = endpoint('POST', '/company/:companyId/arhivska-knjiga/:bookId/prepis', {
  access: mayArchive,
  body: Type.Object({ state: Type.String({ maxLength: 100 }) }),
  answer: Nothing
});

/**
 * The transcript was handed over: from now on the year is locked. Refused with NOT_READY while entries need mending,
 * and with TRANSCRIPT_OLD where the book isn't the one that was downloaded.
 */
export const submitTranscript = endpoint('POST', '/company/:companyId/arhivska-knjiga/year-locks/:year', {
  access: mayArchive,
  answer: Nothing
});
export const unlockYear = endpoint('DELETE', '/company/:companyId/arhivska-knjiga/year-locks/:year', {
  access: company.archive('*'),
  body: Type.Object({ reason: Type.String({ pattern: '\\S', maxLength: 1000 }) }),
  answer: Nothing
});

export const quantityUnits = ['kom', 'fascikla', 'registrator', 'dužni metar', 'dokument'] as const;

const entryFields = {
  datum_upisa: Day,
  godina_nastanka: Year,
  sadrzaj: Type.String({ pattern: '\\S', maxLength: 2000 }),
  /** The type from which the content was chosen, "" for none. */
  sadrzaj_id: Type.String({ maxLength: 64 }),
  klasifikaciona_oznaka: Text,
  /** In months. */
  rok_cuvanja: Type.Integer({ minimum: 0, maximum: 12_000 }),
  rok_cuvanja_tip: Type.Enum([...retentionKinds]),
  rok_cuvanja_uslov: Text,
  broj_saglasnosti: Text,
  kolicina: Type.Number({ minimum: 0, maximum: 1_000_000_000 }),
  kolicina_jedinica: Type.String({ maxLength: 60 }),
  /** 1 for files, 0 for paper. */
  elektronski: Type.Enum([0, 1]),
  extension: Text,
  velicina: Type.Integer({ minimum: 0 }),
  adresa: Text,
  lokacija: Text,
  skladiste: Text,
  napomena: Text,
  zapisnik_id: nullable(Id),
  /** An archived document whose signature the entry shows. */
  document_id: nullable(Id)
};

export const EntryForm = Type.Object(entryFields);
export type EntryForm = Static<typeof EntryForm>;

export const ArchiveBookEntry = Type.Object({
  id: Id,
  arhivska_knjiga_id: Id,
  arhivska_knjiga_name: Type.String(),
  /** Never given to another entry, not even when this one is deleted. */
  redni_broj: Type.Integer(),
  ...entryFields,
  izvor: Type.String(),
  zapisnik_broj: Type.String(),
  zapisnik_datum: Type.String(),
  /** "unconfirmed" and "invalid" are verdicts on the file itself: it may have been changed since. */
  signature_status: Type.Enum(['', 'valid', 'expiring_soon', 'expired', 'unconfirmed', 'invalid']),
  signature_days_left: nullable(Type.Integer()),
  /** It can't be handed over so. */
  needs_mending: Type.Boolean(),
  version: Type.Integer()
});
export type ArchiveBookEntry = Static<typeof ArchiveBookEntry>;

/** Whoever wants a whole book asks piece by piece, so that others are served in between. */
export const mostEntriesListed = 2500;
export const entryColumns = [
  'redni_broj',
  'sadrzaj',
  'klasifikaciona_oznaka',
  'retention',
  'kolicina',
  'place',
  'signature',
  'record'
] as const;

export const listBookEntries = endpoint('GET', '/company/:companyId/arhivska-knjiga/:bookId/items', {
  access: mayArchive,
  query: Type.Object({
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: mostEntriesListed })),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    show: Type.Optional(Type.Enum(['all', 'mending', 'paper', 'electronic'])),
    sort: Type.Optional(Type.Enum([...entryColumns])),
    direction: Type.Optional(Type.Enum(['asc', 'desc']))
  }),
  answer: Type.Object({
    items: Type.Array(ArchiveBookEntry),
    total: Type.Integer(),
    /** Over the whole book. */
    paper: Type.Integer(),
    documents: Type.Number()
  })
});
export const addBookEntry = endpoint('POST', '/company/:companyId/arhivska-knjiga/:bookId/items', {
  access: mayArchive,
  body: Type.Object({ ...entryFields, operation_id: Type.Optional(OperationId) }),
  answer: ArchiveBookEntry
});
export const getBookEntry = endpoint('GET', '/company/:companyId/arhivska-knjiga-items/:entryId', {
  access: mayArchive,
  answer: ArchiveBookEntry
});
/** What is changed here stays so, whatever a synchronisation finds. */
export const editBookEntry = endpoint('PUT', '/company/:companyId/arhivska-knjiga-items/:entryId', {
  access: mayArchive,
  body: Type.Object({ ...entryFields, ...seen }),
  answer: ArchiveBookEntry
});

const Ids = Type.Array(Id, { minItems: 1, maxItems: 50_000 });

export const assignDisposal = endpoint('PATCH', '/company/:companyId/arhivska-knjiga-items/bulk-zapisnik', {
  access: mayArchive,
  body: Type.Object({ ids: Ids, zapisnik_id: nullable(Id) }),
  answer: Nothing
});
export const deleteBookEntries = endpoint('POST', '/company/:companyId/arhivska-knjiga-items/bulk-delete', {
  access: mayArchive,
  body: Type.Object({ ids: Ids }),
  answer: Nothing
});

export const getEntryDocuments = endpoint(
  'GET',
  '/company/:companyId/arhivska-knjiga-items/:entryId/documents',
  {
    access: mayArchive,
    /** Without it the newest, else those that follow this document. */
    query: Type.Object({ after: Type.Optional(Id) }),
    answer: Type.Object({
      /** At most 500 at a time. */
      documents: Type.Array(Type.Object({ ...ArchiveDocument.properties, size: Type.Integer() })),
      total: Type.Integer(),
      missing_ids: Type.Array(Id),
      /** How many there were when the book was last synchronised. */
      snapshot_count: Type.Integer()
    })
  }
);

/** Archived documents that an entry of this type and year can show the signature of. */
export const listLinkableDocuments = endpoint('GET', '/company/:companyId/arhivska-knjiga-items/linkable', {
  access: mayArchive,
  query: Type.Object({ type_id: Type.Optional(Id), year: Type.Optional(Year) }),
  answer: Type.Array(
    Type.Object({
      id: Id,
      name: Type.String(),
      serial_number: Type.String(),
      valid_until: Type.String()
    })
  )
});

const recordFields = {
  /** Refused with NUMBER_TAKEN where another record of the year has it. */
  broj: Type.String({ pattern: '\\S', maxLength: 100 }),
  datum: Day,
  osnov: Text,
  potpisnik: Text,
  napomena: nullable(Text)
};

/** Documents that material was taken out of the archive because its time is over. */
export const Zapisnik = Type.Object({
  id: Id,
  ...recordFields,
  item_count: Type.Integer(),
  version: Type.Integer()
});
export type Zapisnik = Static<typeof Zapisnik>;
export type ZapisnikForm = Pick<Zapisnik, keyof typeof recordFields>;

export const listDisposals = endpoint('GET', '/company/:companyId/zapisnici', {
  access: mayArchive,
  answer: Type.Array(Zapisnik)
});
export const addDisposal = endpoint('POST', '/company/:companyId/zapisnici', {
  access: mayArchive,
  body: Type.Object({ ...recordFields, operation_id: Type.Optional(OperationId) }),
  answer: Written
});
export const editDisposal = endpoint('PUT', '/company/:companyId/zapisnici/:recordId', {
  access: mayArchive,
  body: Type.Object({ ...recordFields, ...seen }),
  answer: Written
});
/** Its entries stay in their books, and can be disposed of again. */
export const deleteDisposal = endpoint('DELETE', '/company/:companyId/zapisnici/:recordId', {
  access: mayArchive,
  answer: Nothing
});
/** The entries of a year's book whose time is over, and those with a condition that somebody must check. */
export const listExpiredEntries = endpoint('GET', '/company/:companyId/zapisnici/expired-items', {
  access: mayArchive,
  query: Type.Object({ year: Year }),
  answer: Type.Array(ArchiveBookEntry)
});
/** Years whose books have such entries, the oldest first. */
export const listExpiredYears = endpoint('GET', '/company/:companyId/zapisnici/expired-years', {
  access: mayArchive,
  answer: Type.Array(Year)
});
/** All of them or none. Refused with HAS_RECORD where somebody else was faster. */
export const disposeOfEntries = endpoint('POST', '/company/:companyId/zapisnici/with-items', {
  access: mayArchive,
  body: Type.Object({ ...recordFields, item_ids: Ids, operation_id: Type.Optional(OperationId) }),
  answer: Written
});
export const listDisposalEntries = endpoint('GET', '/company/:companyId/zapisnici/:recordId/items', {
  access: mayArchive,
  answer: Type.Array(ArchiveBookEntry)
});
