/*
 * Tests the incoming invoices from the choice of files through the queue and the review to the
 * texts for warnings and failures. The service is replaced by a double: a test sets the answer to
 * a call, drives the real classes and then looks at their state or at what was sent. Several tests
 * play out answers that are lost, late or refused, since the queue and the review must then
 * neither lose typed text nor bring back old data.
 */
import { afterEach, expect, test } from 'vitest';
import {
  getIncomingCandidate,
  importIncomingCandidate,
  listIncomingCandidates,
  saveIncomingCandidate,
  uploadIncomingFiles,
  type IncomingInvoiceCandidate,
  type IncomingInvoiceDraft
} from '#contract/incoming-invoices.ts';
import { useAnswers } from '#core/answers.double.ts';
import { confirmState } from '#core/confirm.svelte.ts';
import { refused } from '#core/refused-request.double.ts';
import { usableFiles } from './file-choice.ts';
import { incomingImportApi, normaliseIncomingDraft } from './import-api.ts';
import { IncomingQueue } from './queue.svelte.ts';
import { CandidateReview } from './review.svelte.ts';
import { candidateFailureText, candidateWarningText } from './texts.ts';

/**
 * One double serves all the tests, so it is reset after each: some of them expect that no call was
 * made at all.
 */
const service = useAnswers();
afterEach(() => service.reset());

/**
 * 2 × 50 without tax makes 100, which agrees with the draft's total_read of '100.00'. An unchanged
 * draft therefore has no sum to ask about.
 */
const item = {
  name: 'Seal',
  quantity: 2,
  jm: 'pcs',
  jm_price: 50,
  discount: 0,
  tax: '0',
  tax_category: 'Z',
  total: 100,
  pdv: 0
};
/**
 * The invoice number's confidence of 0.6 lies below the limit of 0.75 and the currency's 0.95
 * above it, so exactly one field starts in doubt.
 */
const draft: IncomingInvoiceDraft = {
  type: '380',
  client_firm_name: 'Brandt OHG',
  client_pib: 'DE811907980',
  invoice_number: '26-1',
  invoice_date: '2026-05-07',
  invoice_due_date: '',
  currency: 'EUR',
  account_number: '',
  total_read: '100.00',
  confidence: 0.8,
  warnings: [],
  expense_category: 'materials',
  expense_category_confidence: 1,
  expense_category_source: 'user',
  readings: {
    invoice_number: { confidence: 0.6, other: '', place: { page: 1, x: 0.1, y: 0.2, w: 0.3, h: 0.01 } },
    currency: { confidence: 0.95, other: '', place: null }
  },
  items: [item]
};
/**
 * Tests can share this object because a review works on a deep copy of its invoice. Version 3 is
 * the base that the conflict tests count from.
 */
const candidate: IncomingInvoiceCandidate = {
  id: 'c1',
  version: 3,
  status: 'needs_review',
  source: 'upload',
  file_name: 'brandt.pdf',
  created_at: '2026-05-08T10:00:00Z',
  invoice: draft,
  extraction_error: ''
};

test('a colleague’s version leaves what was typed, and the next saving is based on it', async () => {
  // The first saving sends version 3 and is refused. The review then fetches version 7, finds
  // another invoice number there and takes over the version but not the content.
  const review = new CandidateReview(candidate);
  review.change('invoice_number', '26-17');
  service.answerTo(saveIncomingCandidate, ({ body }) => {
    if (body.version === 3) throw refused(409, { code: 'VERSION_CONFLICT' });
    return { ...candidate, version: 8, invoice: body.invoice };
  });
  service.answerTo(getIncomingCandidate, () => ({
    ...candidate,
    version: 7,
    invoice: { ...draft, invoice_number: '26-99' }
  }));
  expect(await review.save()).toBeUndefined();
  expect(review.notice).toEqual({ text: 'invoices.incomingImport.versionConflict', tone: 'red' });
  expect(review.draft.invoice_number).toBe('26-17');
  expect(review.isUnsaved).toBe(true);

  // This one goes out with version 7, which the double accepts. The draft becomes what was stored,
  // so nothing is left unsaved.
  expect(await review.save()).toMatchObject({ version: 8, invoice: { invoice_number: '26-17' } });
  expect(review.isUnsaved).toBe(false);
});

test('a saving whose answer got lost is no colleague’s', async () => {
  const review = new CandidateReview(candidate);
  review.change('invoice_number', '26-17');
  let stored = candidate;
  // The double stores the invoice as version 4 and then fails with 502, as if only the answer had
  // been lost on the way.
  service.answerTo(saveIncomingCandidate, ({ body }) => {
    if (body.version !== stored.version) throw refused(409, { code: 'VERSION_CONFLICT' });
    stored = { ...stored, version: stored.version + 1, invoice: body.invoice };
    throw refused(502, {});
  });
  service.answerTo(getIncomingCandidate, () => stored);
  expect(await review.save()).toBeUndefined();
  // The review still holds version 3, so the second try meets a conflict. The stored invoice
  // equals the normalised draft, though, so version 4 counts as saved and no notice remains.
  expect(await review.save()).toMatchObject({ version: 4, invoice: { invoice_number: '26-17' } });
  expect(review.notice).toBeUndefined();
});

test('an incomplete invoice is not sent, and one whose import got lost is found in the books', async () => {
  const review = new CandidateReview(candidate);
  // RSD is a fault here, and import stops at the check for completeness before it sends anything.
  review.change('currency', 'RSD');
  expect(await review.import()).toBeUndefined();
  expect(service.call).not.toHaveBeenCalled();
  expect(review.faults).toEqual({ currency: 'foreignCurrencyOnly' });

  review.change('currency', 'EUR');
  // A candidate that is already imported can't be saved. The review takes that refusal as a sign
  // to go on, and the import call answers with the invoice that exists.
  service.answerTo(saveIncomingCandidate, () => {
    throw refused(409, { code: 'CANDIDATE_IMPORTED' });
  });
  service.answerTo(importIncomingCandidate, () => ({ invoice_id: 'i1', candidate }));
  expect(await review.import()).toMatchObject({ invoiceId: 'i1' });
});

test('a doubtful place counts until somebody has looked at it; another sum than the document’s is asked about', async () => {
  const review = new CandidateReview(candidate);
  expect(review.doubts).toEqual(['invoice_number']);
  // Looking at a field only marks its place in the document; confirm is what removes the doubt.
  review.focused = 'invoice_number';
  expect(review.place).toMatchObject({ page: 1, y: 0.2 });
  review.confirm('invoice_number');
  expect(review.doubts).toEqual([]);

  expect(review.isSumOff).toBe(false);
  // 3 × 50 makes 150 against the 100.00 that was read, so the sum is off.
  review.changeItem(0, { quantity: '3' });
  expect(review.draft.items[0]).toMatchObject({ total: 150 });
  expect(review.isSumOff).toBe(true);

  // Not awaited yet, because import waits for the dialog that the next lines decline. Awaiting it
  // here would never end.
  const importing = review.import();
  await expect.poll(() => confirmState.open).toBe(true);
  await confirmState.decline();
  expect(await importing).toBeUndefined();
  expect(service.call).not.toHaveBeenCalled();
});

test.each([
  [0.6, [], false],
  [0.9, [], true],
  [1, ['amount_to_pay_contradicts_total'], false]
])(
  'a total read with a confidence of %d and the warnings %j proves the sum: %s',
  (sure, warnings, isProven) => {
    // 0.6 is too unsure to prove a sum and 0.9 is enough. Even full confidence proves nothing
    // while the document contradicts its own amount to pay.
    const readings = { ...draft.readings, total_read: { confidence: sure, other: '', place: null } };
    const review = new CandidateReview({ ...candidate, invoice: { ...draft, readings, warnings } });
    expect(review.isSumProven).toBe(isProven);
  }
);

test('an amount to pay that contradicts the document is put right by hand, also after a line was changed', () => {
  // The document states a total of 100 but asks for 10. The sums under lines are the base from
  // which later changes of the items are counted.
  const stated = { groups: [], total: 100, pdv: 0, total_to_pay: 100, prepaid: 0, payable: 10 };
  const lines = { groups: [], total: 100, pdv: 0 };
  const review = new CandidateReview({
    ...candidate,
    invoice: { ...draft, stated: { ...stated, lines }, warnings: ['amount_to_pay_contradicts_total'] }
  });
  expect(review.totals.payable).toBe(10);
  expect(review.doubts).toContain('payable');
  // The third piece adds 50 to the lines, and the amount to pay moves along from 10 to 60.
  review.changeItem(0, { quantity: 3 });
  expect(review.totals.payable).toBe(60);
  // The stated amount becomes 10 + 150 − 60 = 100, and with the 50 from the changed line it shows
  // the 150 that was typed.
  review.changePayable(150);
  expect(review.totals).toMatchObject({ total_to_pay: 150, payable: 150 });
  expect(review.doubts).not.toContain('payable');

  // This takes the stated amount from 100 to 90. The warning is gone by now, so in a new review it
  // is the contradiction in the stated amounts that keeps the field open for typing.
  review.changePayable(140);
  const invoice = { ...review.draft };
  expect(new CandidateReview({ ...candidate, invoice }).hasOwnPayable).toBe(true);
});

test('an answer that was on its way brings back neither what was imported or changed nor an older list', async () => {
  const queue = new IncomingQueue();
  // Holds back each answer until the test releases it, so that the later request can be answered
  // first.
  const waiting: ((candidates: IncomingInvoiceCandidate[]) => void)[] = [];
  service.answerTo(listIncomingCandidates, async () => ({
    candidates: await new Promise((resolve) => waiting.push(resolve)),
    total: 0
  }));
  const other = { ...candidate, id: 'c2' };
  queue.candidates = [candidate, other];
  const [early, late] = [queue.load(), queue.load()];
  // Both requests must be on their way before the list changes, or there would be no outdated
  // answer to test.
  await expect.poll(() => waiting).toHaveLength(2);
  queue.drop('c1');
  queue.replace({ ...other, version: 4 });
  // This answer still names c1, which was dropped, and c2 in version 3. The first is filtered out
  // and the second gives way to the known version 4.
  waiting[1]!([candidate, other]);
  await late;
  // The older request comes last and is ignored. Taken up, it would empty the list, as it names
  // nothing but the dropped c1.
  waiting[0]!([candidate]);
  await early;
  expect(queue.candidates.map(({ id, version }) => [id, version])).toEqual([['c2', 4]]);
});

/**
 * A plain object is enough, since usableFiles reads just the name, type and size.
 */
const file = (name: string, { type = '', size = 10 } = {}) => ({ name, type, size }) as File;

test('files that can be no invoice are left out, and one notice says that and what has come', async () => {
  const most = 20 * 1024 * 1024;
  // The first passes, as case doesn't matter and an empty type is allowed. The others fail by one
  // byte too many, by the ending and by the type, in that order.
  const chosen = [
    file('scan.TIFF'),
    file('invoice.pdf', { size: most + 1 }),
    file('notes.txt', { type: 'application/pdf' }),
    file('page.pdf', { type: 'text/html' })
  ];
  expect(usableFiles(chosen).map(({ name }) => name)).toEqual(['scan.TIFF']);
  expect(usableFiles(Array.from({ length: 25 }, () => file('a.pdf')))).toHaveLength(20);

  service.answerTo(listIncomingCandidates, () => ({ candidates: [candidate], total: 1 }));
  service.answerTo(uploadIncomingFiles, () => ({
    candidates: [candidate],
    existing_count: 0,
    already_imported_count: 0
  }));
  const queue = new IncomingQueue();
  // The one usable file is sent, and the result and the hint about the rest share a notice. It is
  // orange because something was left out, although the upload succeeded.
  await queue.upload(chosen);
  expect(queue.notice).toEqual({
    text: 'invoices.incomingImport.uploadResult invoices.incomingImport.invalidFiles',
    tone: 'orange'
  });
});

test('the list asks for what is open, unless it is told otherwise', async () => {
  service.answerTo(listIncomingCandidates, () => ({ candidates: [], total: 0 }));
  await incomingImportApi.listIncomingCandidates();
  // An empty list is not the same as none given: it lifts the restriction to open candidates.
  await incomingImportApi.listIncomingCandidates({ statuses: [], source: 'email' });
  expect(service.callsOf(listIncomingCandidates).map(({ query }) => query)).toEqual([
    { limit: 50, status: 'processing,needs_review,failed', source: undefined },
    { limit: 50, status: undefined, source: 'email' }
  ]);
});

test('a reviewed invoice is sent in the one way that the service keeps', () => {
  // Without a category, the draft's confidence of 1 and its source 'user' have nothing to refer to
  // and are emptied.
  const typed = { ...draft, currency: ' eur', expense_category: '' as const, items: [{ ...item, tax: '' }] };
  expect(normaliseIncomingDraft(typed)).toMatchObject({
    currency: 'EUR',
    expense_category_confidence: 0,
    expense_category_source: '',
    items: [{ tax: '0' }]
  });
});

const warnings = 'invoices.incomingImport.warnings';
// Spaces around a code don't matter, and a line's code needs a real number in it. A sentence that
// is no code is shown as it stands.
test.each([
  ['expense_category_needs_review', 'fiscal.category: invoices.incomingImport.lowConfidenceHint'],
  [' no_line_items_extracted ', `${warnings}.noItems`],
  ['line_3_tax_category_normalized', `${warnings}.taxCategory`],
  ['line_x_tax_category_normalized', `${warnings}.generic`],
  ['Two invoices in one file', 'Two invoices in one file'],
  [undefined, `${warnings}.generic`]
])('the warning %j says %s', (code, text) => {
  expect(candidateWarningText(code)).toMatch(text);
});

// The first message speaks of both a quota and a timeout, and the quota must win.
test.each([
  ['The OCR usage quota is exceeded after a timeout', 'ocrLimit'],
  ['Request timeout', 'aiUnavailable'],
  ['The PDF is password protected', 'unsupported'],
  [undefined, 'unreadable']
])('the failure %j is told as "%s"', (error, name) => {
  expect(candidateFailureText(error)).toBe(`invoices.incomingImport.failures.${name}`);
});
