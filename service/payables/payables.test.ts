/*
 * Takes invoices from their sale through matching, approval and posting, with the same contract
 * calls that a client makes. `sell` issues an invoice and waits until the buyer's case has been
 * matched, `confirm` submits and approves it, and `until` waits for the state that the background
 * posting should reach. Where no call can bring a situation about, the tests write to the database
 * directly: they move jobs forward, change invoice types or forge an event. `order` tells the
 * accounting double how to behave, and has to come before the confirmation it is meant for.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { createInvoice, decideInvoice, stornoInvoice, type InvoiceItem } from '#contract/invoices.ts';
import {
  confirmPayableDraft,
  getPayableCase,
  getPayableEvidence,
  getPayableException,
  listPayableApprovals,
  listPayableCases,
  listPayableExceptions,
  orderAccountingBehaviour,
  previewPayableDraft,
  previewPayableMatch,
  remedyPayableException,
  submitPayableApproval,
  type AccountingBehaviour,
  type ApCaseDetail,
  type RemediationKind
} from '#contract/payables.ts';
import { workOf } from '#tests/work.ts';
import { useService } from '../core/service.double.ts';
import { addAdvice } from '../despatch/store.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { shareOut, toPiles, unitPrice } from './articles.ts';
import { openCase } from './store.ts';

const { db, person, soon, signIn } = useService();

/**
 * With 20 percent tax, the usual 10 pieces at 1000 come to 10000 net and 12000.00 in all, the
 * amount that many tests expect.
 */
const article = { sifra: 'TST-1', name: 'Ispitni valjak', jm: 'H87', tax_category: 'S20', tax: '20' };
let wishes = 0;
/**
 * A new operation id for each call, so that no request is taken for the repetition of another.
 * Tests that want a repetition pass the same body twice.
 */
const wish = () => `test-${(wishes += 1)}`;

/** Sava Oprema sells to Vršac Metal, whose case opens by itself. */
async function sell(
  price: number,
  quantities: number | number[] = 10,
  more: object = {},
  sold: Partial<typeof article>[] = []
) {
  const seller = await person('nikola.djukic', 'Sava');
  // All three dates are today's, so the invoice counts as due soon.
  const today = new Date().toISOString().slice(0, 10);
  const invoice = await seller.call(createInvoice, {
    body: {
      operation_id: wish(),
      invoice: {
        type: '380',
        invoice_date: today,
        promet_date: today,
        invoice_due_date: today,
        currency: 'RSD',
        client_firm_name: 'Vršac Metal d.o.o.',
        client_pib: '100948572',
        client_address: 'Podvršanska 24',
        client_zip: '26300',
        client_city: 'Vršac',
        ...more
      },
      items: [quantities]
        .flat()
        .map((quantity, line) => ({ ...article, ...sold[line], jm_price: price, quantity }))
    }
  });
  // The case is opened and matched in the background, so it may be missing or still in `matching`
  // at first. Throwing makes `soon` ask again. The query names the buyer's company, since invoice
  // numbers alone needn't be unique across companies.
  const row = await soon(() => {
    const found = db().one<{ id: string; state: string }>(
      `SELECT id, state FROM ap_cases WHERE invoice_number = :number AND supplier_name LIKE 'Sava%'
         AND company_id = (SELECT id FROM companies WHERE name LIKE 'Vršac%')`,
      { number: invoice.invoice_number }
    );
    if (!found || found.state === 'matching') throw new Error('The invoice is on its way');
    return found;
  });
  return { caseId: row.id };
}

const buyer = () => person('vrsac.nabavka', 'Vršac');
type Buyer = Awaited<ReturnType<typeof buyer>>;

async function confirm({ call }: Buyer, params: { caseId: string }, operationId = wish()) {
  // Submits only a case that is ready, so the helper also serves tests that have submitted theirs
  // or whose case is closed.
  const { version, state } = await call(getPayableCase, { params });
  if (state === 'ready')
    await call(submitPayableApproval, { params, body: { version, operation_id: wish() } });
  // Read again, because the confirmation is checked against the version after the submission.
  const submitted = await call(getPayableCase, { params });
  const { fingerprint } = await call(previewPayableDraft, { params });
  const body = { version: submitted.version, operation_id: operationId, fingerprint };
  // A refusal comes back as an answer with a `code` and isn't thrown, so tests can compare it. The
  // body is handed back too, for sending it again or finding the document by its operation id.
  return { answer: await call(confirmPayableDraft, { params, body }), body };
}

const until = ({ call }: Buyer, params: { caseId: string }, state: ApCaseDetail['state']) =>
  soon(async () => {
    // A state that isn't reached yet fails the expectation inside `soon`, which then reads the
    // case again.
    const found = await call(getPayableCase, { params });
    expect(found.state).toBe(state);
    return found;
  });

async function order(behaviour: AccountingBehaviour) {
  const operator = await signIn('operator');
  await operator('POST', orderAccountingBehaviour.path, behaviour);
}

/**
 * Looks at the documents of the accounting side, not at the case, to show how often an operation
 * was really booked.
 */
const postedOf = (operationId: string) =>
  db().all('SELECT number FROM accounting_documents WHERE operation_id = :operationId', { operationId });

test('an invoice goes from its arrival to its posting, and anybody can check how', async () => {
  const params = await sell(1000);
  const goran = await buyer();
  const { call } = goran;
  const opened = await call(getPayableCase, { params });
  expect(opened).toMatchObject({
    state: 'ready',
    amount: '12000.00',
    match: { lines: [{ invoiced: '10', price: '1000' }] }
  });

  // Both sides already balance before the submission, but the draft can't be confirmed yet, and it
  // says why.
  expect(await call(previewPayableDraft, { params })).toMatchObject({
    debit: '12000.00',
    credit: '12000.00',
    blocking_reasons: ['not_submitted'],
    has_confirmable_allocation: false
  });
  const { answer, body } = await confirm(goran, params);
  expect(answer.state).toBe('posting');
  // The same body once more, with a version that the first confirmation has made old. It has to be
  // answered with the case and not refused, and the count of documents below shows that it books
  // nothing further.
  const again = await call(confirmPayableDraft, { params, body });
  expect(again.id).toBe(answer.id);
  const posted = await until(goran, params, 'posted');
  expect(posted.posting).toMatchObject({ status: 'accepted', attempts: 1, approved_by: 'Goran Tasić' });
  // The whole timeline is compared, so an additional or doubled event fails the test as well.
  expect(posted.timeline.map(({ kind }) => kind)).toEqual([
    'received',
    'matched',
    'submitted',
    'approved',
    'posted'
  ]);
  expect(postedOf(body.operation_id)).toHaveLength(1);

  const manifest = await call(getPayableEvidence, { params });
  expect(manifest.completeness).toEqual({ complete: true, missing: [] });
  // The fingerprint of the manifest covers everything but itself, so it is taken out before the
  // rest is checked.
  const { manifest_fingerprint: whole, ...rest } = manifest;
  expect(check(rest)).toBe(whole);
  expect(check(manifest.case_input)).toBe(manifest.case_input_fingerprint);
  let previous = '';
  // Each checkpoint contains the fingerprint of the one before it, and its own fingerprint covers
  // that link. Changing, removing or swapping an earlier one therefore shows in the chain.
  for (const { fingerprint, ...checkpoint } of manifest.checkpoints) {
    expect(checkpoint.previous).toBe(previous);
    expect(check(checkpoint)).toBe(fingerprint);
    previous = fingerprint;
  }

  // Changes the approver's name behind the service's back. All events are still there, so the
  // manifest has to report the broken chain and no missing step.
  db().run(
    "UPDATE ap_events SET user_name = 'Neko drugi' WHERE case_id = :caseId AND kind = 'approved'",
    params
  );
  const forged = await call(getPayableEvidence, { params });
  expect(forged.completeness).toEqual({ complete: false, missing: ['unbroken_checkpoints'] });
});

/** As the file says that it is done, written by somebody who has only the file. */
function check(part: unknown) {
  // Sorts the keys at every depth and leaves lists in their order: `{b: 1, a: [2, 1]}` becomes
  // `{a: [2, 1], b: 1}`. It doesn't borrow `fingerprintOf`, so a mistake there can't confirm
  // itself here.
  const sorted = (value: unknown): unknown => {
    // Lists have to be caught first, since `typeof` calls them objects too and their order would
    // be lost among sorted keys.
    if (Array.isArray(value)) return value.map(sorted);
    if (typeof value !== 'object' || value === null) return value;
    const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
    return Object.fromEntries(entries.map(([key, inner]) => [key, sorted(inner)]));
  };
  return createHash('sha256')
    .update(JSON.stringify(sorted(part)))
    .digest('hex');
}

test('a higher price and goods that nobody has received wait for somebody', async () => {
  const params = await sell(1060, 3, {
    despatch_advices: [{ id: 'x', number: 'OTP-77', doc_kind: 'DESPATCH' }]
  });
  const goran = await buyer();
  const { call } = goran;
  const found = await call(getPayableCase, { params });
  expect(found.state).toBe('exception');
  // The difference is net: 60 more for each of 3 pieces makes 180.00.
  expect(found.exceptions).toMatchObject([
    { kind: 'receipt_missing', expected: 'OTP-77' },
    { kind: 'price_differs', line: 0, expected: '1000', actual: '1060', difference: '180.00' }
  ]);
  // An open exception keeps the case from being submitted, even with the right version.
  const submit = { version: found.version, operation_id: wish() };
  expect(await call(submitPayableApproval, { params, body: submit })).toMatchObject({
    code: 'AP_OPERATION_BLOCKED'
  });

  const [missing, price] = found.exceptions;
  const remedy = (id: string, kind: RemediationKind) =>
    call(remedyPayableException, { params: { exceptionId: id }, body: { kind, operation_id: wish() } });
  // `claim` is no longer offered, because the case now waits for the caller.
  expect(await remedy(price!.id, 'claim')).toMatchObject({
    assignee_name: 'Goran Tasić',
    remediations: ['accept_difference', 'recheck']
  });
  expect(await call(getPayableCase, { params })).toMatchObject({
    waits_for: ['Goran Tasić'],
    waits_for_me: true
  });
  await remedy(price!.id, 'accept_difference');
  // The recheck finds the same as before, and an unchanged `actual` adds no occurrence.
  expect((await remedy(missing!.id, 'recheck')).occurrences).toHaveLength(1);
  // Accepted before the recheck and still accepted after it, so it can't be accepted once more.
  expect(await remedy(price!.id, 'accept_difference')).toMatchObject({ code: 'AP_OPERATION_BLOCKED' });
  // Of the two exceptions only the missing receipt is left, which shows that the recheck didn't
  // raise the accepted price again.
  const { items } = await call(listPayableExceptions, { query: { limit: 100 } });
  expect(items.filter(({ case_id: id }) => id === params.caseId)).toHaveLength(1);
  await remedy(missing!.id, 'accept_difference');
  expect(await call(getPayableCase, { params })).toMatchObject({ state: 'ready', exceptions: [] });
  const { completeness } = await call(getPayableEvidence, { params });
  // What the evidence still lacks are the steps that come after matching, named in their order.
  expect(completeness.missing).toEqual(['submitted', 'approved', 'posted']);
});

const received = { id: '1', name: article.name, unit: 'H87', quantity: '10', SellersItemID: article.sifra };

/** What Sava Oprema has sent to Vršac Metal, and what was received of it. Answers both papers as invoices name them. */
async function deliver(name: string, items = [received]) {
  // Needs just the id of the buyer's company, to which both papers belong.
  const { companyId } = await buyer();
  const document = {
    company_id: companyId,
    issue_date: '2026-05-10',
    partner_name: 'Sava Oprema d.o.o.',
    partner_pib: '108734526'
  };
  const [despatch, receipt] = [
    {
      id: `otp-${name}`,
      number: `OTP-${name}`,
      doc_kind: 'DESPATCH',
      direction: 'IN',
      status: 'DeliveryConfirmed'
    },
    { id: `pr-${name}`, number: `PR-${name}`, doc_kind: 'RECEIPT', direction: 'OUT', status: 'Sent' }
  ] as const;
  // Each paper names the other as its answer, so an invoice may refer to either and lead to the
  // same goods. The test with two invoices depends on that.
  const keep = (advice: typeof despatch | typeof receipt, answer: { id: string }) =>
    addAdvice(
      db(),
      { ...document, ...advice, answer_id: answer.id },
      { items },
      { at: '2026-05-10T10:00:00Z' }
    );
  keep(despatch, receipt);
  keep(receipt, despatch);
  return [despatch, receipt].map(({ id, number, doc_kind }) => ({ id, number, doc_kind }));
}

test('what was delivered once isn’t paid in each line that names it', async () => {
  const params = await sell(1000, [8, 3], { despatch_advices: await deliver('78') });
  const { call } = await buyer();
  // The first line takes 8 of the 10 received pieces, which leaves 2 for the second. That one
  // charges for 3, so one piece at 1000 is too many.
  expect((await call(getPayableCase, { params })).exceptions).toMatchObject([
    { kind: 'quantity_differs', line: 1, expected: '2', actual: '3', difference: '1000.00' }
  ]);
});

test('what is counted in other units isn’t the same, whatever the numbers say', async () => {
  // The article numbers are emptied, so that only the names can bring lines and goods together.
  const [profile, screw] = ['Ispitni profil', 'Ispitni vijak'].map((name) => ({ name, sifra: '' }));
  const delivered = { ...received, quantity: '5', SellersItemID: '' };
  const despatch_advices = await deliver('80', [
    { ...delivered, name: profile!.name, unit: 'MTR' },
    { ...delivered, name: screw!.name, unit: 'C62' }
  ]);
  // The screw keeps the unit `H87` of the usual article, although it was delivered in `C62`.
  const sold = [{ ...profile, jm: 'KMK' }, { ...screw }];
  const params = await sell(1000, [2, 5], { despatch_advices }, sold);
  const { call } = await buyer();
  // 5 `MTR` and 2 `KMK` can't be subtracted from each other, so there is no difference in money.
  // The list has one entry, so `H87` and `C62` are taken for the same unit.
  expect((await call(getPayableCase, { params })).exceptions).toMatchObject([
    { kind: 'quantity_differs', line: 0, expected: '5 MTR', actual: '2 KMK', difference: null }
  ]);
});

test('a delivery that two invoices charge for is paid once; a credit note gives its goods back', async () => {
  const [despatch, receipt] = await deliver('79');
  const { call } = await buyer();
  // One invoice names the despatch and the other the receipt of the same 10 pieces. The first
  // charges for 7, which leaves 3; the second charges for 5, so 2 pieces at 1000 are billed
  // before.
  const first = await sell(1000, 7, { despatch_advices: [despatch] });
  const second = await sell(1000, 5, { despatch_advices: [receipt] });
  expect(await call(getPayableCase, { params: first })).toMatchObject({ state: 'ready', exceptions: [] });
  const { exceptions, match } = await call(getPayableCase, { params: second });
  expect(exceptions).toMatchObject([
    { kind: 'billed_before', expected: '3', actual: '5', difference: '2000.00' }
  ]);
  expect(match).toMatchObject({ billed_on: [expect.any(String)], lines: [{ received: '10' }] });

  // The credit note is written by the seller and has to name the seller's own copy of the invoice.
  // The id of the e-invoice is what that copy shares with the buyer's.
  const { id } = db().one<{ id: string }>(
    `SELECT id FROM invoices WHERE sales_type = 'sales' AND e_invoice_id = (
       SELECT e_invoice_id FROM invoices JOIN ap_cases ON invoice_id = invoices.id WHERE ap_cases.id = :caseId)`,
    first
  )!;
  // The type 381 makes `sell` issue a credit note, and `source_invoices` ties it to the first
  // invoice.
  const note = { type: '381', source_invoices: [{ id, invoice_number: match.billed_on[0] }] };
  // The other one only lowers the price.
  await Promise.all([sell(1000, 1, note), sell(10, 7, note)]);
  // One returned piece raises what is left from 3 to 4. Had the note that lowers the price given
  // back its 7 as well, all 5 would be covered and there would be no exception. The preview
  // matches again because the case is still in `exception`, and the changed `expected` replaces
  // the old exception with a new one.
  expect((await call(previewPayableMatch, { params: second })).exceptions).toMatchObject([
    { kind: 'billed_before', expected: '4', actual: '5' }
  ]);
});

test('long deliveries are compared with long invoices in no time', async () => {
  // Names repeat every 7 places and codes every 5, and each third place has no code. Many goods
  // thus fit many lines, which is the hard case for sharing out.
  const name = (place: number) => ({
    folded: `valjak ${place % 7}`,
    unit: 'H87',
    sifra: place % 3 ? String(place % 5) : ''
  });
  const goods = Array.from({ length: 20_000 }, (_, place) => ({ ...name(place), quantity: 1 }));
  const lines = Array.from({ length: 10_000 }, (_, place) => ({ ...name(place), quantity: 1 }));
  let shares: ReturnType<typeof shareOut> = new Map();
  // Comparing each line with all goods would mean 200 million pairs, so the limit holds only if
  // `shareOut` finds its goods without going through them all.
  expect(await workOf(() => (shares = shareOut(toPiles(goods), lines)))).toBeLessThan(500);
  // There are twice as many goods as lines, so no line may come away with less than its one piece.
  expect([...shares.values()].every(({ units }) => units === 1n)).toBe(true);
});

test.each([
  [{ jm_price: 0.1176, quantity: 1000, total: 117.6 }, '1176/4'],
  [{ jm_price: 0.1176, quantity: 1000, total: 105.84 }, '1058/4'],
  [{ jm_price: 100 / 3, quantity: 3, total: 100 }, '33333333/6']
])('the price of %j is told as exactly as it was asked', (line, price) => {
  // The price is `units` divided by ten to the power of `scale`: 1176/4 is 0.1176. The total has
  // the last word over the printed price: 105.84 for 1000 pieces is 0.10584 each, which is told as
  // 0.1058. A price without an end, 100 for 3 pieces, gets six places.
  const { units, scale } = unitPrice(line as InvoiceItem);
  expect(`${units}/${scale}`).toBe(price);
});

test('the accounting system refuses, is out of reach, or loses its answer: nothing is posted twice', async () => {
  const goran = await buyer();
  const { call } = goran;
  const refused = await sell(1000);
  await order({ kind: 'refuse', code: 'PERIOD_CLOSED' });
  const { body } = await confirm(goran, refused);
  const failed = await until(goran, refused, 'posting_failed');
  expect(failed.posting).toMatchObject({
    status: 'refused',
    latest_attempt: { error_code: 'PERIOD_CLOSED' }
  });
  const [exception] = failed.exceptions;
  expect(exception).toMatchObject({ kind: 'posting_refused', actual: 'PERIOD_CLOSED' });
  // Kept as a whole, because the id of the exception is needed again after the retry.
  const retry = {
    params: { exceptionId: exception!.id },
    body: { kind: 'retry_posting' as const, operation_id: wish() }
  };
  await call(remedyPayableException, retry);
  await until(goran, refused, 'posted');
  // The retry posts under the operation id of the first approval, so the document is found by it,
  // and just once.
  expect(postedOf(body.operation_id)).toHaveLength(1);
  // The exception can still be read by its id after the success, but it is no longer open.
  expect(await call(getPayableException, { params: retry.params })).toMatchObject({ is_open: false });

  const lost = await sell(1000);
  // Here the accounting system keeps the document and only its answer gets lost, which looks to
  // the service as if it were out of reach.
  await order({ kind: 'lose-answer' });
  const { body: sent } = await confirm(goran, lost);
  await soon(async () => {
    const { posting } = await call(getPayableCase, { params: lost });
    expect(posting?.command.last_error_code).toBe('ACCOUNTING_UNAVAILABLE');
  });
  // The next attempt comes in ten seconds.
  db().run("UPDATE jobs SET start_at = created_at WHERE type = 'PAYABLE_POSTING' AND status = 'queued'");
  // Another posting is started, and the test counts on the one moved forward above being run along
  // with it.
  await confirm(goran, await sell(1000));
  await until(goran, lost, 'posted');
  // The second attempt sends the same operation id, so the document from the lost answer is found
  // again and not booked twice.
  expect(postedOf(sent.operation_id)).toHaveLength(1);
});

async function reject({ call }: Buyer, params: { caseId: string }) {
  // A decision is made on the e-invoice, not on the case, so its id is looked up from the buyer's
  // invoice.
  const { id } = db().one<{ id: number }>(
    'SELECT e_invoice_id AS id FROM invoices JOIN ap_cases ON invoice_id = invoices.id WHERE ap_cases.id = :caseId',
    params
  )!;
  await call(decideInvoice, { body: { e_invoice_id: id, decision: 'reject', reason: 'Nije naručeno' } });
}

test('what the company rejects is neither approved nor posted', async () => {
  const params = await sell(1000);
  const goran = await buyer();
  const { version } = await goran.call(getPayableCase, { params });
  await goran.call(submitPayableApproval, { params, body: { version, operation_id: wish() } });
  await reject(goran, params);
  expect(await goran.call(getPayableCase, { params })).toMatchObject({ state: 'closed' });
  // The case is closed, so `confirm` skips the submission, and the confirmation itself is what
  // gets refused.
  expect((await confirm(goran, params)).answer).toMatchObject({ code: 'AP_OPERATION_BLOCKED' });
});

// Both failures show the same error code to the service, but only `lose-answer` leaves a document
// behind. With none there is nothing to take back and the case closes; with one it has to wait for
// a reversal.
test.each([
  ['unavailable', 'closed', 0],
  ['lose-answer', 'reversal', 1]
] as const)(
  'rejected while accounting was out of reach (%s), an invoice ends as %s',
  async (kind, state, documents) => {
    const params = await sell(1000);
    const goran = await buyer();
    await order({ kind });
    const { body } = await confirm(goran, params);
    // The first attempt must have failed before the invoice is rejected. Otherwise the rejection
    // could come before any attempt, and both rows would test the same.
    await soon(async () => {
      const { posting } = await goran.call(getPayableCase, { params });
      expect(posting?.command.last_error_code).toBe('ACCOUNTING_UNAVAILABLE');
    });
    await reject(goran, params);
    db().run("UPDATE jobs SET start_at = created_at WHERE type = 'PAYABLE_POSTING' AND status = 'queued'");
    await confirm(goran, await sell(1000));
    await until(goran, params, state);
    expect(postedOf(body.operation_id)).toHaveLength(documents);
  }
);

test('what is withdrawn after its posting waits until somebody has reversed that', async () => {
  const params = await sell(1000);
  const goran = await buyer();
  const { call } = goran;
  await confirm(goran, params);
  const { posting, invoice_number: q } = await until(goran, params, 'posted');
  await reject(goran, params);

  const seller = await person('nikola.djukic', 'Sava');
  const { id } = db().one<{ id: string }>(
    "SELECT id FROM invoices WHERE sales_type = 'sales' AND invoice_number = :q",
    { q }
  )!;
  // The invoice is withdrawn twice, by the buyer's rejection and by the seller's cancellation. The
  // list below still has to hold a single exception.
  await seller.call(stornoInvoice, { body: { invoice_id: id, storno_number: `S-${q}`, reason: 'Odbijena' } });
  const { state, exceptions } = await call(getPayableCase, { params });
  expect(state).toBe('reversal');
  // `actual` names the document that has to be reversed, so whoever does it knows what to look
  // for. Accepting or rechecking isn't offered for this kind.
  expect(exceptions).toMatchObject([
    { actual: posting!.document_number, remediations: ['claim', 'confirm_reversal'] }
  ]);
  // The case is still open and keeps its currency in the sums, but nothing is owed for it any
  // more.
  expect((await call(listPayableCases, { query: { q } })).sums).toMatchObject([{ open: '0.00' }]);

  await call(remedyPayableException, {
    params: { exceptionId: exceptions[0]!.id },
    body: { kind: 'confirm_reversal', operation_id: wish() }
  });
  expect(await call(getPayableCase, { params })).toMatchObject({ state: 'closed', exceptions: [] });
});

test('credit notes lower what is owed, and only what has a due date is due soon', async () => {
  const { call } = await buyer();
  const { caseId } = await sell(7000, 1);
  const { invoice_number: number } = await call(getPayableCase, { params: { caseId } });
  // The search for this invoice number narrows the sums to one case, so invoices from other tests
  // don't disturb them.
  const sums = async () => (await call(listPayableCases, { query: { q: number } })).sums[0];
  expect(await sums()).toMatchObject({ open: '8400.00', due_soon: '8400.00' });
  // Without a due date the amount is still owed, but it may not count as due soon.
  db().run("UPDATE ap_cases SET due_date = '' WHERE id = :caseId", { caseId });
  expect(await sums()).toMatchObject({ open: '8400.00', due_soon: '0.00' });

  const row = db().one<InvoiceRow>(
    'SELECT invoices.* FROM invoices JOIN ap_cases ON invoice_id = invoices.id WHERE ap_cases.id = :caseId',
    { caseId }
  )!;
  // The same invoice is opened again as a credit note. The first case has to go before that, so
  // that the sum consists of the credit note alone.
  db().run('DELETE FROM ap_cases WHERE id = :caseId', { caseId });
  openCase(db(), { ...row, type: '381' }, new Date().toISOString());
  expect(await sums()).toMatchObject({ open: '-8400.00' });
});

test('an advance and its tax are booked apart, and leave again with the invoice that takes them', async () => {
  const params = await sell(1000);
  const { call } = await buyer();
  const { invoice_id: id } = await call(getPayableCase, { params });
  // Each booking row becomes one line of account, debit and credit, so that the tests compare
  // order and sides at a glance. The draft is worked out at each call and follows the changes made
  // to the tables in between.
  const rows = async () =>
    (await call(previewPayableDraft, { params })).rows.map(
      ({ account, debit, credit }) => `${account} ${debit} ${credit}`
    );
  db().run("UPDATE invoices SET type = '386' WHERE id = :id", { id });
  expect(await rows()).toEqual(['150 10000.00 0.00', '272 2000.00 0.00', '435 0.00 12000.00']);

  // A credit note over an advance takes back the advance.
  db().run("UPDATE invoices SET type = '381' WHERE id = :id", { id });
  db().run(
    `UPDATE invoice_contents SET request_data = json_set(request_data, '$.invoice.odobrenje_type', 'avans')
     WHERE invoice_id = :id`,
    { id }
  );
  // The same rows as for the advance, with debit and credit exchanged.
  expect(await rows()).toEqual(['150 0.00 10000.00', '272 0.00 2000.00', '435 12000.00 0.00']);

  // `price` is the net amount of the advance and `total` includes its tax. `amount` and `payable`
  // are what the invoice still charges, net and with tax; they are stored in cents, hence the
  // factor of 100. The case holds its own copy of the amount, so it is changed along with the
  // invoice.
  const pay = (price: number, total: number, rest: { amount: number; payable: number }) => {
    db().run(
      "UPDATE invoices SET type = '380', total_amount = :amount * 100, total_to_pay = :payable * 100 WHERE id = :id",
      { id, ...rest }
    );
    db().run('UPDATE ap_cases SET amount = :payable * 100 WHERE id = :caseId', {
      ...params,
      payable: rest.payable
    });
    const advances = JSON.stringify([{ id: 'a', total, price, tax: '20' }]);
    db().run(
      `UPDATE invoice_contents SET request_data = json_set(request_data, '$.invoice.applied_advances', json(:advances))
       WHERE invoice_id = :id`,
      { id, advances }
    );
  };
  // Of 10000 net, 3000 were paid in advance, which leaves 7000, or 8400 with tax. Debits of 10000
  // and 2000 meet credits of 3000, 600 and 8400, so both sides come to 12000.
  pay(3000, 3600, { amount: 7000, payable: 8400 });
  expect(await rows()).toEqual([
    '101 10000.00 0.00',
    '270 2000.00 0.00',
    '150 0.00 3000.00',
    '272 0.00 600.00',
    '435 0.00 8400.00'
  ]);
  // Whoever has paid more than it charges gets the rest back.
  pay(12_000, 14_400, { amount: -2000, payable: -2400 });
  // With 12000 net paid against 10000, the last row changes sides: 2400 are now a debit, and both
  // sides come to 14400. A negative credit would balance too, but isn't what is expected.
  expect(await rows()).toEqual([
    '101 10000.00 0.00',
    '270 2000.00 0.00',
    '150 0.00 12000.00',
    '272 0.00 2400.00',
    '435 2400.00 0.00'
  ]);
});

test('hours of work are a service, whatever their name and the other lines say', async () => {
  // The names mislead on purpose, and the article numbers are emptied so that they can't help
  // either.
  const names = ['Hidraulično ulje', 'Nadzor radova', 'Rad pumpe'].map((name) => ({ name, sifra: '' }));
  const params = await sell(1000, [1, 2, 3], {}, names);
  // Imported invoices keep their units as they are printed.
  db().run(
    `UPDATE invoice_contents SET request_data = json_set(request_data, '$.items[1].jm', 'Std.', '$.items[2].jm', 'days')
     WHERE invoice_id = (SELECT invoice_id FROM ap_cases WHERE id = :caseId)`,
    params
  );
  const { rows } = await (await buyer()).call(previewPayableDraft, { params });
  // The first line costs 1000. The other two, 2 and 3 units at 1000, are counted in time and go
  // together to the account for services with 5000.
  expect(rows).toMatchObject([
    { account: '101', debit: '1000.00' },
    { account: '539', debit: '5000.00' },
    { account: '270' },
    { account: '435' }
  ]);
});

test('lists name whose turn it is, and rights are tested for each', async () => {
  const milica = await person('milica.saric', 'Sava');
  const mine = await milica.call(listPayableCases, { query: { mine: true, limit: 100 } });
  // Guards the check below, which would also pass for an empty list.
  expect(mine.items.length).toBeGreaterThan(3);
  expect(mine.items.every((item) => item.waits_for_me && item.waits_for[0] === 'Milica Šarić')).toBe(true);
  const first = await milica.call(listPayableCases, { query: { limit: 10 } });
  const second = await milica.call(listPayableCases, { query: { limit: 10, offset: first.next! } });
  // Two pages of 10 have to give 20 different ids. A sort order with ties could show one case on
  // both pages and leave out another.
  expect(new Set([...first.items, ...second.items].map(({ id }) => id)).size).toBe(20);

  const stranger = await person('nikola.djukic', 'Sava');
  const params = { caseId: first.items[0]!.id };
  // This person belongs to the same company but lacks the rights, and each way to the cases is
  // refused by itself.
  for (const refused of [
    stranger.call(listPayableCases),
    stranger.call(listPayableApprovals),
    stranger.call(getPayableCase, { params }),
    stranger.call(getPayableEvidence, { params })
  ]) {
    expect(await refused).toMatchObject({ code: 'FORBIDDEN' });
  }
  const other = await buyer();
  // The buyer may read cases, but not those of another company. The answer is that there is no
  // such case, which doesn't reveal that the id exists.
  expect(await other.call(getPayableCase, { params })).toMatchObject({ code: 'AP_CASE_NOT_FOUND' });
});
