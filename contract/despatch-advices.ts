import Type, { type Static } from 'typebox';
import { despatchStatuses } from '#domain/despatch.ts';
import { Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { DocumentLifecycle, InvoiceLink, StatusEvent } from './invoices.ts';
import { Day, Id, Instant, nullable, OperationId, seen, Written } from './shapes.ts';

const Text = Type.String({ maxLength: 2000 });
const OptionalText = Type.Optional(Text);
/** A quantity as it was typed or computed; exact, so it travels as text where it is stored. */
const Quantity = Type.Union([Type.Number(), Type.String({ maxLength: 40 })]);
const DayOrNone = Type.Union([Day, Type.Literal('')]);
const TimeOrNone = Type.String({ pattern: '^$|^([01]\\d|2[0-3]):[0-5]\\d', maxLength: 40 });

export const DespatchParty = Type.Object({
  naziv_firme: Text,
  endpoint_id: Text,
  endpoint_scheme: Text,
  pib: Text,
  pib_scheme: Text,
  maticni_broj: Text,
  jbkjs: Text,
  adresa: Text,
  grad: Text,
  postanski_broj: Text,
  drzava: Text
});

const address = {
  ulica: Text,
  broj: Text,
  grad: Text,
  postanski_broj: Text,
  drzava: Text,
  okrug: Text,
  region: Text,
  napomena: Text
};
export const DespatchAddress = Type.Object(address);
export type DespatchAddress = Static<typeof DespatchAddress>;

export const DespatchFormItem = Type.Object({
  id: Id,
  redni_broj: Type.Integer(),
  naziv_artikla: Text,
  sifra_artikla: Text,
  kolicina: Quantity,
  jedinica: Type.String({ maxLength: 40 }),
  kupcev_id: Text,
  standardni_id: Text,
  serijski_broj: Text,
  lot_broj: Text,
  datum_proizvodnje: DayOrNone,
  rok_upotrebe: DayOrNone,
  _expanded: Type.Optional(Type.Boolean())
});
export type DespatchFormItem = Static<typeof DespatchFormItem>;

/** The form of an electronic dispatch advice, kept whole in drafts. */
export const DespatchAdviceForm = Type.Object({
  broj_otpremnice: Type.String({ maxLength: 100 }),
  /** The page has filled it in: it moves on when another document takes it. */
  is_number_offered: Type.Optional(Type.Boolean()),
  datum_izdavanja: DayOrNone,
  tip_otpremnice: Text,
  nacin_otpreme: Text,
  posiljalac: DespatchParty,
  primalac: DespatchParty,
  prevoznik: DespatchParty,
  preuzimanje: DespatchAddress,
  isporuka: DespatchAddress,
  stavke: Type.Array(DespatchFormItem, { maxItems: 5000 }),
  napomena: Text,
  reference_porudzbine: Text,
  broj_prodajne_porudzbine: Text,
  broj_ugovora: Text,
  registarska_oznaka: Type.String({ maxLength: 40 }),
  stvarni_polazak_datum: DayOrNone,
  stvarni_polazak_vreme: TimeOrNone,
  kraj_isporuke_datum: DayOrNone,
  kraj_isporuke_vreme: TimeOrNone,
  /** Packaging of tobacco products; empty for all other goods. */
  akciza: Type.Optional(
    Type.Object({
      vrsta_pakovanja: Text,
      broj_dozvole: Text,
      broj_pakovanja: Text,
      oznaka_pakovanja: Text
    })
  )
});
export type DespatchAdviceForm = Static<typeof DespatchAdviceForm>;

/** A line as the viewers show it, with the exchange's own words for its codes. */
export const DespatchItem = Type.Object({
  id: Id,
  name: Type.String(),
  unit: Type.String(),
  quantity: Type.String(),
  /** On a receipt advice: what of it was taken, and what wasn't. */
  accepted: Type.Optional(Type.String()),
  rejected: Type.Optional(Type.String()),
  SellersItemID: OptionalText,
  BuyersItemID: OptionalText,
  StandardItemID: OptionalText,
  /** What traces the goods. */
  serial_number: OptionalText,
  batch: OptionalText,
  produced_on: OptionalText,
  use_by: OptionalText
});
export type DespatchItem = Static<typeof DespatchItem>;

const Lifecycle = Type.Object({
  ...DocumentLifecycle.properties,
  /** The company's own next step, if the next one is its own. */
  next_action: Type.Enum(['', 'send', 'start', 'receive', 'confirm', 'accept'])
});

const Party = Type.Optional(
  Type.Object({ pib: OptionalText, naziv_firme: OptionalText, name: OptionalText })
);

/**
 * A dispatch advice, or the receipt advice that answers it, as one of the two companies has it. Records of other
 * makes may lack every field but the id.
 */
export const DespatchAdvice = Type.Object({
  id: Id,
  /** What both companies and the exchange call it. */
  api_document_id: OptionalText,
  /** Its number. */
  external_id: OptionalText,
  doc_kind: Type.Optional(Type.Enum(['DESPATCH', 'RECEIPT'])),
  direction: Type.Optional(Type.Enum(['OUT', 'IN'])),
  status: Type.Optional(Type.Enum([...despatchStatuses])),
  issue_date: OptionalText,
  actual_despatch_time: OptionalText,
  transport_start_date: Type.Optional(nullable(Type.String())),
  receipt_id: Type.Optional(nullable(Id)),
  lifecycle: Type.Optional(Lifecycle),
  links: Type.Optional(Type.Array(InvoiceLink)),
  items: Type.Optional(Type.Array(DespatchItem)),
  status_history: Type.Optional(Type.Array(StatusEvent)),
  /** In lists: how many of its steps say why they were taken. */
  comment_count: Type.Optional(Type.Integer()),
  vehicle_plate: OptionalText,
  driver_name: OptionalText,
  transport_date: OptionalText,
  recievers_name: OptionalText,
  /** When the receiver says that the goods arrived. */
  received_at: OptionalText,
  /** Where the other company is, where the goods start, and where and until when they arrive. */
  partner_address: OptionalText,
  pickup_place: OptionalText,
  delivery_place: OptionalText,
  delivery_end: OptionalText,
  /** Of a receipt advice, the day on which the goods arrived. */
  delivered_on: OptionalText,
  receiver_pib: OptionalText,
  buyer_pib: OptionalText,
  receiver_name: OptionalText,
  sender_pib: OptionalText,
  sender_name: OptionalText,
  primalac: Party,
  receiver: Party,
  posiljalac: Party,
  sender: Party,
  /** "paper" for notes that never went to the exchange. */
  format: OptionalText,
  note_short: OptionalText,
  /** The JSON text of a paper note's form, or of a draft's. */
  form_data: Type.Optional(Type.String()),
  version: Type.Optional(Type.Integer())
});
export type DespatchAdvice = Static<typeof DespatchAdvice>;

const Listing = {
  access: company.invoices(),
  query: Type.Object({
    /** One or several, separated by commas. */
    status: Type.Optional(Type.String({ maxLength: 200 })),
    /** The other company's tax number. */
    partner: Type.Optional(Type.String({ maxLength: 40 })),
    /** For who has none, which happens on paper. */
    partner_name: Type.Optional(Type.String({ maxLength: 2000 })),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    from_date: Type.Optional(Day),
    to_date: Type.Optional(Day),
    /** Only what waits for the company. */
    waiting: Type.Optional(Type.Boolean())
  }),
  answer: Type.Object({
    /** The newest 2,000, the oldest of them first. */
    data: Type.Array(DespatchAdvice),
    /** How many there are, and how many of these wait for the company, whatever `waiting` says. */
    total: Type.Integer(),
    waiting: Type.Integer(),
    error: Type.Optional(Type.String())
  })
};

/** Each list answers the direction that the header `dir` names. */
export const listDespatchAdvices = endpoint('GET', '/document/despatch-advice/otpremnice', Listing);
export const listReceiptAdvices = endpoint('GET', '/document/despatch-advice/prijemnice', Listing);

/** How long the four lists are. */
export const countDespatchAdvices = endpoint('GET', '/document/despatch-advice/counts', {
  access: company.invoices(),
  answer: Type.Array(
    Type.Object({
      doc_kind: Type.Enum(['DESPATCH', 'RECEIPT']),
      direction: Type.Enum(['OUT', 'IN']),
      count: Type.Integer()
    })
  )
});

/** Either kind, by the record's own id or, for the company in the header, by that of the exchange. */
export const getDespatchAdvice = endpoint('GET', '/document/despatch-advice/otpremnica/:adviceId', {
  access: company.invoices(),
  answer: Type.Object({ data: nullable(DespatchAdvice) })
});

/** For the page of one advice. `items` is Base64 of UTF-8 JSON. */
export const getDespatchAdviceBySlug = endpoint('GET', '/company/otpremnica/:adviceId', {
  access: company.invoices(),
  answer: Type.Object({ ...DespatchAdvice.properties, items: Type.String() })
});

export const getDespatchPdf = endpoint('GET', '/document/despatch-advice/pdf', {
  access: company.invoices(),
  query: Type.Object({
    /** The exchange's id; of a paper note its own. */
    document_id: Id,
    document_type: Type.Enum(['despatch', 'receipt']),
    customer_type: Type.Optional(Type.Enum(['customers', 'suppliers']))
  }),
  answer: Bytes
});

/** The number that the next dispatch of this kind, or receipt advice ("RECEIPT"), would get. It is taken only by the document that is sent with it. */
export const previewDespatchNumber = endpoint('POST', '/company/:companyId/next-despatch-number', {
  access: company.invoices(),
  reads: true,
  audit: false,
  body: Type.Object({ type: Type.String({ minLength: 1, maxLength: 40 }) }),
  answer: Type.Object({ next_despatch_number: Type.String() })
});

export const addDespatchDraft = endpoint('POST', '/document/despatch-advice/draft', {
  access: company.invoices(),
  body: Type.Object({ ...DespatchAdviceForm.properties, operation_id: Type.Optional(OperationId) }),
  answer: Written
});

export const changeDespatchDraft = endpoint('PUT', '/document/despatch-advice/draft/:draftId', {
  access: company.invoices(),
  body: Type.Object({ ...DespatchAdviceForm.properties, ...seen }),
  answer: Written
});

export const deleteDespatchDraft = endpoint('DELETE', '/document/despatch-advice/draft/:draftId', {
  access: company.invoices(),
  answer: Nothing
});

/**
 * Sends a dispatch advice to the exchange. Its draft becomes the document. Refused with DESPATCH_INCOMPLETE and the
 * field to mend, or with NUMBER_TAKEN and the next free number.
 */
export const sendDespatchAdvice = endpoint('POST', '/document/despatch-advice/send', {
  access: company.invoices(),
  body: Type.Object({
    form: DespatchAdviceForm,
    draft_id: Type.Optional(nullable(Id)),
    /** The version is the draft's. */
    ...seen
  }),
  answer: DespatchAdvice
});

const PaperLine = Type.Object({
  sifra: Text,
  naziv: Text,
  jm: Type.String({ maxLength: 40 }),
  kolicina_trazena: Quantity,
  kolicina_isporucena: Quantity,
  cena: Quantity,
  iznos: Quantity
});
export const PaperDespatchForm = Type.Object({
  broj: Type.String({ maxLength: 100 }),
  datum: DayOrNone,
  kupac: Type.Object({
    naziv: Text,
    pib: OptionalText,
    mb: OptionalText,
    adresa: OptionalText,
    grad: OptionalText,
    postanski_broj: OptionalText
  }),
  napomena: Text,
  items: Type.Array(PaperLine, { maxItems: 5000 })
});
export type PaperDespatchForm = Static<typeof PaperDespatchForm>;

/** Answers with `error` where the note can't be stored as it is. */
const StoredNote = Type.Object({ ...Type.Partial(Written).properties, error: Type.Optional(Type.String()) });

export const addPaperDespatch = endpoint('POST', '/document/despatch-advice', {
  access: company.invoices(),
  body: Type.Object({ ...PaperDespatchForm.properties, operation_id: Type.Optional(OperationId) }),
  answer: StoredNote
});
export const changePaperDespatch = endpoint('PUT', '/document/despatch-advice/paper/:adviceId', {
  access: company.invoices(),
  body: Type.Object({ ...PaperDespatchForm.properties, ...seen }),
  answer: StoredNote
});

/** Every deed names the document in all three ways; the path's id counts. */
const deed = {
  id: Type.Optional(Id),
  company_id: Type.Optional(Id),
  api_document_id: OptionalText,
  external_id: OptionalText,
  operation_id: Type.Optional(OperationId)
};
const Reason = Type.String({ pattern: '\\S', maxLength: 1000 });

export const cancelDespatchAdvice = endpoint('PUT', '/document/despatch-advice/storno/:adviceId', {
  access: company.invoices(),
  body: Type.Object({ ...deed, reason: Reason }),
  answer: DespatchAdvice
});
export const startDespatchTransport = endpoint('PUT', '/document/despatch-advice/start/:adviceId', {
  access: company.invoices(),
  body: Type.Object({ ...deed, start_time: Instant }),
  answer: DespatchAdvice
});
export const receiveDespatchAdvice = endpoint('PUT', '/document/despatch-advice/receive/:adviceId', {
  access: company.invoices(),
  body: Type.Object({ ...deed, receive_time: Instant }),
  answer: DespatchAdvice
});

/** Answers the new receipt advice. */
export const createReceiptAdvice = endpoint('POST', '/document/receipt-advice', {
  access: company.invoices(),
  body: Type.Object({
    ...deed,
    despatch_advice_id: Id,
    receipt_advice_number: Type.String({ pattern: '\\S', maxLength: 100 }),
    note: Text,
    actual_delivery_date: Day,
    /** Of each line of the dispatch advice, by its id, what was accepted. */
    items: Type.Array(Type.Object({ id: Id, accepted: Quantity }), { minItems: 1, maxItems: 5000 })
  }),
  answer: DespatchAdvice
});
export const acceptReceiptAdvice = endpoint('PUT', '/document/despatch-advice/accept/:adviceId', {
  access: company.invoices(),
  body: Type.Object(deed),
  answer: DespatchAdvice
});
export const rejectReceiptAdvice = endpoint('PUT', '/document/despatch-advice/reject/:adviceId', {
  access: company.invoices(),
  body: Type.Object({ ...deed, reason: Reason }),
  answer: DespatchAdvice
});

/** Fetches what has changed at the exchange in a period. */
export const syncDespatchAdvices = endpoint('POST', '/document/despatch-advice/changes', {
  access: company.invoices(),
  body: Type.Object({ from_date: Day, to_date: Day, company_id: Id }),
  answer: Type.Object({ changes: Type.Integer() })
});

const Template = Type.Object({
  name: Type.String({ pattern: '\\S', maxLength: 160 }),
  /** JSON text of the repeating part of the form. */
  data: Type.String({ maxLength: 2_000_000 })
});
export const DespatchTemplate = Type.Object({ id: Id, ...Template.properties });
export type DespatchTemplate = Static<typeof DespatchTemplate>;

/** What they hold comes once one is chosen. */
const ListedTemplate = Type.Object({ id: Id, name: Type.String() });
export type ListedTemplate = Static<typeof ListedTemplate>;

export const listDespatchTemplates = endpoint('GET', '/document/despatch-templates', {
  access: company.invoices(),
  answer: Type.Array(ListedTemplate)
});
export const getDespatchTemplate = endpoint('GET', '/document/despatch-templates/:despatchTemplateId', {
  access: company.invoices(),
  answer: DespatchTemplate
});
export const addDespatchTemplate = endpoint('POST', '/document/despatch-templates', {
  access: company.invoices(),
  body: Type.Object({ ...Template.properties, operation_id: Type.Optional(OperationId) }),
  answer: DespatchTemplate
});
export const deleteDespatchTemplate = endpoint('DELETE', '/document/despatch-templates/:despatchTemplateId', {
  access: company.invoices(),
  answer: Nothing
});

export const listVehiclePlates = endpoint('GET', '/document/despatch-vehicle-plates', {
  access: company.invoices(),
  answer: Type.Object({ plates: Type.Array(Type.String()) })
});
/** Answers the plate in the form in which it is kept. */
export const addVehiclePlate = endpoint('POST', '/document/despatch-vehicle-plates', {
  access: company.invoices(),
  body: Type.Object({ plate: Type.String({ pattern: '\\S', maxLength: 40 }) }),
  answer: Type.Object({ plate: Type.String() })
});
export const deleteVehiclePlate = endpoint('DELETE', '/document/despatch-vehicle-plates/:plate', {
  access: company.invoices(),
  answer: Nothing
});

const savedAddress = {
  /** None for the company's own locations. */
  partner_id: nullable(Id),
  label: Type.String({ pattern: '\\S', maxLength: 160 }),
  ...address,
  is_default: Type.Boolean()
};
export const SavedAddress = Type.Object({ id: Id, ...savedAddress });
export type SavedAddress = Static<typeof SavedAddress>;

/** The company's own locations, or the addresses of one partner. */
export const listSavedAddresses = endpoint('GET', '/company/:companyId/addresses', {
  access: company.invoices(),
  query: Type.Object({ partner_id: Type.Optional(Id) }),
  answer: Type.Array(SavedAddress)
});
export const addSavedAddress = endpoint('POST', '/company/:companyId/addresses', {
  access: company.invoices(),
  body: Type.Object({ ...savedAddress, operation_id: Type.Optional(OperationId) }),
  answer: SavedAddress
});
export const deleteSavedAddress = endpoint('DELETE', '/company/:companyId/addresses/:addressId', {
  access: company.invoices(),
  answer: Nothing
});
