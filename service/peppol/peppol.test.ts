/*
 * Runs the Peppol calls against a test service: sending, receiving, checking a receiver, refusals
 * and the XML that goes out. Most tests take a person of a sample company, pick an unsent invoice
 * and then wait with `soon`, because delivery runs in background jobs. Where calls alone can't
 * bring about a state, a test changes the database rows directly. The second part is a small table
 * of document rules, run over the stored sample documents and over one invoice written on the
 * spot.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getModules } from '#contract/company.ts';
import { searchInvoices } from '#contract/invoices.ts';
import { listNotifications } from '#contract/notifications.ts';
import {
  activatePeppol,
  configurePeppol,
  disconnectPeppol,
  getPeppolContent,
  getPeppolDocument,
  getPeppolEvidence,
  getPeppolStatus,
  listPeppolDocuments,
  listSendableInvoices,
  refreshPeppolDocument,
  retryPeppolDocument,
  sendPeppolInvoice,
  validateInvoiceRecipient
} from '#contract/peppol.ts';
import { during } from '../core/events.ts';
import { useService } from '../core/service.double.ts';
import { parseInvoiceXml, type XmlElement } from '#documents/invoices/parse-xml.ts';
import { prepareInvoice } from '../invoices/prepare.ts';
import { writeInvoiceXml } from '../invoices/write-xml.ts';
import { settleArrival, waitingArrivals, type Arrival } from './arrivals.ts';

const { person, db, soon } = useService();
const triglav = () => person('milica.saric', 'Triglav');
type Person = Awaited<ReturnType<typeof triglav>>;

// One test turns the access point off through this variable and doesn't put it back. Without the
// cleanup, tests that run after it would still find it turned off.
afterEach(() => {
  delete process.env.VELMORA_PEPPOL;
});

/** Issued invoices that weren't sent yet. */
async function findUnsent({ call }: Person) {
  // The status alone doesn't tell what was sent: the sample documents are made from 'not_sef'
  // invoices, and `addSent` adds a document without touching the invoice. So the numbers are also
  // compared with the outbound documents.
  const { data } = await call(searchInvoices, { query: { sales_type: 'sales', type: 'foreign' } });
  const { documents } = await call(listPeppolDocuments, { query: { direction: 'outbound' } });
  return data.filter(
    ({ type, status, invoice_number: number }) =>
      type === '380' &&
      status === 'not_sef' &&
      !documents.some(({ document_reference: sent }) => sent === number)
  );
}

/**
 * The outcome hangs on the number. Sending to `losesAnswer` ends in PEPPOL_PROVIDER_UNAVAILABLE
 * although the message is kept, and `refuses` gives PEPPOL_DOCUMENT_REFUSED. A test that wants an
 * ordinary delivery must not take these two.
 */
const receivers = {
  karawanken: { receiver_scheme: '9914', receiver_id: 'atu 61847205' },
  ucka: { receiver_scheme: '9934', receiver_id: 'HR30817426955' },
  losesAnswer: { receiver_scheme: '9930', receiver_id: 'DE811000037' },
  refuses: { receiver_scheme: '9930', receiver_id: 'DE811000045' }
};

test('an invoice is sent once, however often it is asked for, and reaches its receiver', async () => {
  const milica = await triglav();
  const { call } = milica;
  const [invoice] = await findUnsent(milica);
  const body = { invoice_id: invoice!.id, ...receivers.losesAnswer, idempotency_key: 'first-wish' };
  // A function, because the list is asked for twice: the invoice must be in it before sending and
  // gone from it afterwards.
  const offered = async () =>
    (await call(listSendableInvoices, { query: { q: invoice!.invoice_number } })).invoices;
  expect((await offered()).map(({ id }) => id)).toContain(invoice!.id);
  const first = await call(sendPeppolInvoice, { body });
  expect(first).toMatchObject({ status: 'queued', receiver_id: 'DE811000037' });
  // The same key with the same body is the same wish, so the answer is the first document, id
  // included.
  expect(await call(sendPeppolInvoice, { body })).toEqual(first);

  expect((await offered()).map(({ id }) => id)).not.toContain(invoice!.id);
  // A key belongs to what was asked with it. With another receiver it is neither a second sending
  // nor a repeat, but a conflict.
  const other = { ...body, ...receivers.ucka };
  expect(await call(sendPeppolInvoice, { body: other })).toMatchObject({ code: 'OPERATION_CONFLICT' });
  // A colleague doesn't know that wish, and has one of his own.
  const again = { ...body, idempotency_key: 'second-wish' };
  // The new key is no conflict, but the invoice already has a document on its way.
  expect(await call(sendPeppolInvoice, { body: again })).toMatchObject({ code: 'ACTION_NOT_AVAILABLE' });

  const params = { peppolDocumentId: first.id };
  // `wait` in sending.ts writes this code at the first vain attempt, while the document is still
  // 'sending'. The test therefore needn't sit through all the pauses until the job gives up.
  await soon(async () =>
    expect((await call(getPeppolDocument, { params })).processing.last_error_code).toBe(
      'PEPPOL_PROVIDER_UNAVAILABLE'
    )
  );
  // Given up without an answer, it may have arrived all the same.
  db().update('peppol_documents', first.id, { status: 'failed' });
  expect(await call(sendPeppolInvoice, { body: again })).toMatchObject({ code: 'ACTION_NOT_AVAILABLE' });
  // A retry queues the same document again under its old id. That is the way left open, since a
  // new sending could reach the buyer twice.
  expect(await call(retryPeppolDocument, { params })).toMatchObject({ status: 'queued' });
  await soon(async () =>
    expect(await call(refreshPeppolDocument, { params })).toMatchObject({ status: 'delivered' })
  );
  const messages = db().all('SELECT id FROM access_point_messages WHERE id = :id', { id: first.id });
  // The first attempt left its message behind though the answer was lost, so handing it over again
  // must not add another.
  expect(messages).toHaveLength(1);
  expect(await call(getPeppolEvidence, { params })).toMatchObject({ receiver: '9930:DE811000037' });
});

test('companies of this service reach each other, each under its own number', async () => {
  const milica = await triglav();
  const sava = await person('milica.saric', 'Sava');
  const takeTriglavs = { participant_scheme: '9949', participant_id: 'SI81234567' };
  db().run("UPDATE companies SET region = 'eu' WHERE id = :id", { id: sava.companyId });
  // Triglav holds this number. If two companies had it, nobody could tell whose an arriving
  // invoice is.
  expect(await sava.call(configurePeppol, { body: takeTriglavs })).toMatchObject({ code: 'INVALID_INPUT' });
  // The refused number wasn't kept, so there is nothing to activate yet.
  expect(await sava.call(activatePeppol)).toMatchObject({ code: 'PEPPOL_NOT_CONFIGURED' });
  const own = { scheme: '9948', id: '108734526' };
  // The same question is asked three times: before the number is taken, once it is active, and
  // after the company has disconnected. Only in between may the answer be yes.
  expect(await milica.call(validateInvoiceRecipient, { query: own })).toMatchObject({
    can_receive: false,
    reason: 'recipientUnavailable'
  });
  await sava.call(configurePeppol, { body: { participant_scheme: own.scheme, participant_id: own.id } });
  await sava.call(activatePeppol);
  expect(await milica.call(validateInvoiceRecipient, { query: own })).toMatchObject({ can_receive: true });
  // What arrives waits for the test.
  db().run('UPDATE integration_workflows SET is_active = 0');

  const heard: Arrival[] = [];
  // Collects what is announced; `void` drops the new length that `push` returns.
  during('peppol.received', (_db, arrival) => void heard.push(arrival));
  const [invoice] = await findUnsent(milica);
  const receiver = { receiver_scheme: own.scheme, receiver_id: own.id };
  const sent = await milica.call(sendPeppolInvoice, {
    body: { invoice_id: invoice!.id, ...receiver, idempotency_key: 'to-sava' }
  });
  await soon(() => expect(heard).toHaveLength(1));
  // With the workflows off nobody settles the arrival, so it still waits, and the list must hold
  // just what the event carried.
  expect(waitingArrivals(db(), sava.companyId)).toEqual(heard);

  const params = { peppolDocumentId: heard[0]!.documentId };
  // Each side has a document with its own id, but both must hold the same XML to the character.
  const theirs = (await sava.call(getPeppolContent, { params })) as unknown;
  expect(theirs).toBe(await milica.call(getPeppolContent, { params: { peppolDocumentId: sent.id } }));
  // The id exists but belongs to Sava. Triglav gets the same answer as for an id that doesn't
  // exist.
  expect(await milica.call(getPeppolDocument, { params })).toMatchObject({ code: 'NOT_FOUND' });

  // An arrival settled with an error can be tried again: it stays 'received' and is announced a
  // second time. Settled without an error it is done, and a further retry is refused.
  settleArrival(db(), params.peppolDocumentId, 'IMPORT_FAILED');
  expect(await sava.call(retryPeppolDocument, { params })).toMatchObject({ status: 'received' });
  expect(heard).toHaveLength(2);
  settleArrival(db(), params.peppolDocumentId);
  expect(await sava.call(retryPeppolDocument, { params })).toMatchObject({ code: 'ACTION_NOT_AVAILABLE' });

  await sava.call(disconnectPeppol);
  expect(await milica.call(validateInvoiceRecipient, { query: own })).toMatchObject({ can_receive: false });
  // Disconnecting ends receiving, but what has arrived before stays with the company.
  expect((await sava.call(listPeppolDocuments)).documents).toHaveLength(1);
});

test('people hear that a buyer has rejected an invoice, and why', async () => {
  const milica = await triglav();
  const [invoice] = await findUnsent(milica);
  const receiver = { receiver_scheme: '9949', receiver_id: 'SI47120398' };
  const { id } = await milica.call(sendPeppolInvoice, {
    body: { invoice_id: invoice!.id, ...receiver, idempotency_key: 'to-be-rejected' }
  });
  // The update is also the wait: it changes 0 rows until the job has handed the message over, then
  // 1. With `taken_at` set far back, the next refresh brings the buyer's answer.
  await soon(() =>
    expect(db().run("UPDATE access_point_messages SET taken_at = '2026-01-01' WHERE id = :id", { id })).toBe(
      1
    )
  );
  await milica.call(refreshPeppolDocument, { params: { peppolDocumentId: id } });
  // The buyer's words are passed on unchanged: `noteDelivery` stores them as `status_message`, and
  // `tellBuyersWord` sends them on as the event's reason.
  expect((await milica.call(listNotifications)).notifications).toContainEqual(
    expect.objectContaining({ notification_type: 'invoice_rejected', body: 'Številka naročila manjka.' })
  );
});

// There are two kinds of answer. An impossible number or a silent directory ends in an error with
// a `code`; a number that can be judged gets a normal answer with a `reason`.
test.each([
  ['an impossible number', { scheme: '9949', id: '12' }, { code: 'INVALID_INPUT' }],
  ['nobody’s number', { scheme: '9949', id: 'SI99999999' }, { reason: 'recipientUnavailable' }],
  ['its own number', { scheme: '9949', id: 'SI81234567' }, { reason: 'ownParticipant' }],
  ['one who takes no invoices', { scheme: '9930', id: 'DE811000010' }, { reason: 'invoicesUnsupported' }],
  ['a silent directory', { scheme: '9930', id: 'DE811000029' }, { code: 'PEPPOL_PROVIDER_UNAVAILABLE' }]
])('a company hears why it can’t send to %s', async (_who, query, answer) => {
  const { call } = await triglav();
  expect(await call(validateInvoiceRecipient, { query })).toMatchObject(answer);
});

test('a refused document says why, and can be tried again', async () => {
  const milica = await triglav();
  const [invoice] = await findUnsent(milica);
  const body = { invoice_id: invoice!.id, ...receivers.refuses, idempotency_key: 'refused' };
  const { id } = await milica.call(sendPeppolInvoice, { body });
  const params = { peppolDocumentId: id };
  // `fail` stores the refusal's errors as JSON. The list must have exactly two entries, an object
  // of whatever content and then a text.
  await soon(async () =>
    expect(await milica.call(getPeppolDocument, { params })).toMatchObject({
      document: { status: 'failed', evidence_available: false },
      processing: { last_error_code: 'PEPPOL_DOCUMENT_REFUSED', validation_errors: [{}, expect.any(String)] }
    })
  );
  // Waited for separately, because `fail` saves the failed status before it hands back the refusal
  // that ends the job. The text comes from `givenUp`: the invoice number, a colon and the reason.
  await soon(async () => {
    const { notifications } = await milica.call(listNotifications);
    const notice = notifications.find(({ notification_type: type }) => type === 'job_given_up');
    expect(notice?.body).toContain(`${invoice!.invoice_number}: The receiver’s side`);
  });
  expect(await milica.call(getPeppolEvidence, { params })).toMatchObject({ code: 'ACTION_NOT_AVAILABLE' });
  expect(await milica.call(retryPeppolDocument, { params })).toMatchObject({ status: 'queued' });
});

test('without an access point the company hears that it isn’t configured', async () => {
  const milica = await triglav();
  const stateOf = async () =>
    (await milica.call(getModules)).integrations.find(({ provider }) => provider === 'peppol')?.state;
  expect(await stateOf()).toBe('working');
  // The setting takes effect in the running service, so the next call already sees it.
  vi.stubEnv('VELMORA_PEPPOL', '0');
  expect((await milica.call(getPeppolStatus)).provider.configured).toBe(false);
  expect(await stateOf()).toBe('incomplete');
  // No invoice has this id. The missing access point is reported before anything is said about the
  // invoice.
  const body = { invoice_id: 'any', ...receivers.karawanken, idempotency_key: 'none' };
  expect(await milica.call(sendPeppolInvoice, { body })).toMatchObject({ code: 'PEPPOL_NOT_CONFIGURED' });
});

// ---- The document

const childrenOf = (parent: XmlElement, name: string) =>
  parent.children.filter((child) => child.name === name);
/**
 * Finds elements at any depth, in document order, and looks inside the matches too.
 */
const all = (root: XmlElement, name: string): XmlElement[] =>
  root.children.flatMap((child) => [...(child.name === name ? [child] : []), ...all(child, name)]);
/**
 * Follows the first child of each name. Once a step is missing, the remaining ones are skipped and
 * the result is undefined.
 */
const at = (parent: XmlElement | undefined, ...path: string[]) =>
  path.reduce<XmlElement | undefined>((found, name) => found && childrenOf(found, name)[0], parent);
/**
 * An element with children counts as empty as soon as one leaf below it is blank, so a single
 * blank leaf anywhere makes the root empty.
 */
const isEmpty = (element: XmlElement): boolean =>
  element.children.length === 0 ? element.text.trim() === '' : element.children.some(isEmpty);

/**
 * Children of the root in the order they must take. The schema rule passes over names that aren't
 * listed here.
 */
const order =
  'CustomizationID ProfileID ID IssueDate DueDate InvoiceTypeCode Note DocumentCurrencyCode BuyerReference InvoicePeriod'.split(
    ' '
  );

/** What BIS Billing 3.0 asks for beyond EN 16931, by its rules' names. */
const rules: Record<string, (root: XmlElement) => boolean> = {
  // ID, IssueDate, Note gives the places 2, 3, 6 and passes; Note before DueDate gives 6, 4 and
  // fails. A repeated name fails too, since each place must be greater than the last. The -1 lets
  // the first place be 0.
  schema: (root) => {
    const places = root.children.map(({ name }) => order.indexOf(name)).filter((place) => place >= 0);
    return places.every((place, index) => place > (places[index - 1] ?? -1));
  },
  R001: (root) => at(root, 'ProfileID')?.text === 'urn:fdc:peppol.eu:2017:poacc:billing:01:1.0',
  R003: (root) => Boolean(at(root, 'BuyerReference') ?? at(root, 'OrderReference', 'ID')),
  R004: (root) =>
    at(root, 'CustomizationID')?.text ===
    'urn:cen.eu:en16931:2017#compliant#urn:fdc:peppol.eu:2017:poacc:billing:3.0',
  R008: (root) => !isEmpty(root),
  'R010, R020': (root) =>
    ['AccountingCustomerParty', 'AccountingSupplierParty'].every((party) =>
      /^\d{4}$/.test(at(root, party, 'Party', 'EndpointID')?.attributes.schemeID ?? '')
    ),
  'R040, R041, R042': (root) =>
    all(root, 'AllowanceCharge').every((discount) => {
      // A discount with neither percentage nor base is a plain amount and passes. If only one is
      // there, the other becomes NaN, the comparison below is false and the rule counts as broken.
      const [percent, base] = [at(discount, 'MultiplierFactorNumeric'), at(discount, 'BaseAmount')];
      if (!percent && !base) return true;
      const amount = Number(at(discount, 'Amount')?.text);
      // The amount may be off by rounding: 7.5 percent of 59.97 is 4.49775, so a written 4.50 is
      // only 0.00225 away.
      return Math.abs((Number(base?.text) * Number(percent?.text)) / 100 - amount) <= 0.02;
    })
};
/**
 * Answers the names of the broken rules, so a failing test shows which ones they are.
 */
const brokenRules = (xml: string) => {
  const root = parseInvoiceXml(xml)!;
  return Object.keys(rules).filter((name) => !rules[name]!(root));
};

test('what the network carries keeps to its rules', async () => {
  const { call } = await triglav();
  const { documents } = await call(listPeppolDocuments);
  // The samples send up to five invoices and receive two. This keeps the loop below from passing
  // on an empty list.
  expect(documents.length).toBeGreaterThan(4);
  for (const { id } of documents) {
    const xml = (await call(getPeppolContent, { params: { peppolDocumentId: id } })) as unknown as string;
    expect(brokenRules(xml)).toEqual([]);
  }
});

test('so does an invoice with every kind of discount, and little else', () => {
  const item = { name: 'Pumpa', jm_price: 19.99, quantity: 3, jm: 'kom', tax_category: 'S', tax: '22' };
  // Three kinds of discount meet here: 7.5 percent on the first line, a fixed 5 on the second and
  // an average of 3 on the whole invoice. The form names no buyer reference or order, yet R003
  // must hold.
  const prepared = prepareInvoice(
    { region: 'eu' },
    {
      type: 'f380',
      invoice_number: '7/26',
      invoice_date: '2026-03-02',
      currency: 'EUR',
      client_firm_name: 'Karawanken',
      client_country: 'AT',
      average_discount: 3
    },
    [{ ...item, discount_pct: 7.5 }, { ...item, allowance_charge_amount: 5 }, item]
  );
  const empty = {
    name: 'Triglav',
    pib: '',
    mb: '',
    address: '',
    city: '',
    zip: '',
    country: 'SI',
    email: ''
  };
  const xml = writeInvoiceXml(prepared, { ...empty, account_number: '' }, false, {
    sender: { scheme: '9949', id: 'SI81234567' },
    receiver: { scheme: '9914', id: 'ATU61847205' }
  });
  expect(brokenRules(xml)).toEqual([]);
});
