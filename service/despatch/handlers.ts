import {
  acceptReceiptAdvice,
  addDespatchDraft,
  addPaperDespatch,
  cancelDespatchAdvice,
  changeDespatchDraft,
  changePaperDespatch,
  countDespatchAdvices,
  createReceiptAdvice,
  deleteDespatchDraft,
  getDespatchAdvice,
  getDespatchAdviceBySlug,
  getDespatchPdf,
  listDespatchAdvices,
  listReceiptAdvices,
  previewDespatchNumber,
  receiveDespatchAdvice,
  rejectReceiptAdvice,
  sendDespatchAdvice,
  startDespatchTransport,
  syncDespatchAdvices
} from '#contract/despatch-advices.ts';
import { nameOf, type Caller } from '../core/access.ts';
import { beginningOf } from '../core/days.ts';
import { companyOf, FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { countNewsOf } from '../exchange/deliveries.ts';
import { reachExchange } from '../exchange/exchange.ts';
import './addresses.ts';
import './arrivals.ts';
import { answerDespatch, perform } from './deeds.ts';
import { listAdvices } from './list.ts';
import './notices.ts';
import { changePaperNote, storePaperNote } from './paper.ts';
import { drawDespatchPdf } from './pdf.ts';
import { toAdvice } from './records.ts';
import { findDraft, sendDespatch, storeDraft } from './send.ts';
import { countLists } from './standings.ts';
import { findAdvice, nextNumber } from './store.ts';
import './tables.ts';
import './templates.ts';

// The exchange's own ids belong to two companies; for them the caller says which one he means.
for (const name of ['adviceId', 'draftId', 'despatch_advice_id']) {
  companyOf(name, (db, id) => {
    if (/^\d+$/.test(id)) return null;
    return db.one<{ company_id: string }>('SELECT company_id FROM despatch_advices WHERE id = :id', { id })
      ?.company_id;
  });
}

const causeOf = (caller: Caller, companyId: string, at: string, reason = '') => ({
  at,
  companyId,
  userName: nameOf(caller),
  reason
});

handle(listDespatchAdvices, ({ db, company, query, headers }) =>
  listAdvices(db, company.id, 'DESPATCH', headers.dir, query)
);
handle(listReceiptAdvices, ({ db, company, query, headers }) =>
  listAdvices(db, company.id, 'RECEIPT', headers.dir, query)
);

handle(countDespatchAdvices, ({ db, company }) => countLists(db, company.id));

handle(getDespatchAdvice, ({ db, company, params }) => ({
  data: toAdvice(db, findAdvice(db, company.id, params.adviceId))
}));

handle(getDespatchAdviceBySlug, ({ db, company, params }) => {
  const { items, ...advice } = toAdvice(db, findAdvice(db, company.id, params.adviceId));
  return { ...advice, items: Buffer.from(JSON.stringify(items), 'utf8').toString('base64') };
});

handleSlowly(getDespatchPdf, async ({ db, company, query }) => {
  const row = findAdvice(db, company.id, query.document_id);
  return new FileAnswer(
    `${row.number || 'otpremnica'}.pdf`,
    'application/pdf',
    await drawDespatchPdf(db, row),
    true
  );
});

handle(previewDespatchNumber, ({ db, company, body }) => ({
  next_despatch_number: nextNumber(db, company.id, body.type === 'RECEIPT' ? 'RECEIPT' : 'DESPATCH')
}));

handle(addDespatchDraft, ({ db, company, caller, body: { operation_id: _id, ...form }, now }) =>
  storeDraft(db, company.id, form, causeOf(caller, company.id, now))
);
handle(changeDespatchDraft, ({ db, company, caller, params, body, now }) => {
  const { operation_id: _id, version, ...form } = body;
  const seen = { id: params.draftId, version };
  return storeDraft(db, company.id, form, causeOf(caller, company.id, now), seen);
});
handle(deleteDespatchDraft, ({ db, company, params }) => {
  db.run('DELETE FROM despatch_advices WHERE id = :id', { id: findDraft(db, company.id, params.draftId).id });
});

handleSlowly(sendDespatchAdvice, async ({ db, company, caller, body, now, change }) => {
  if (company.region !== 'rs')
    throw new Refusal(422, 'NO_EXCHANGE', 'This company has no exchange for dispatch advice');
  const exchange = await reachExchange(db);
  return change(() => {
    const cause = causeOf(caller, company.id, now);
    const draft = body.draft_id ? { id: body.draft_id, version: body.version } : undefined;
    const order = { companyId: company.id, form: body.form, draft, cause, exchange };
    return toAdvice(db, findAdvice(db, company.id, sendDespatch(db, order)));
  });
});

handle(addPaperDespatch, ({ db, company, caller, body: { operation_id: _id, ...note }, now }) =>
  storePaperNote(db, company.id, note, causeOf(caller, company.id, now))
);
handle(changePaperDespatch, ({ db, company, caller, params, body, now }) => {
  const { operation_id: _id, version, ...note } = body;
  const seen = { id: params.adviceId, version };
  return changePaperNote(db, company.id, seen, note, causeOf(caller, company.id, now));
});

handle(cancelDespatchAdvice, ({ db, company, caller, params, body, now }) =>
  toAdvice(
    db,
    perform(
      db,
      company.id,
      { id: params.adviceId, deed: 'storno' },
      causeOf(caller, company.id, now, body.reason.trim())
    )
  )
);
handle(startDespatchTransport, ({ db, company, caller, params, body, now }) =>
  toAdvice(
    db,
    perform(
      db,
      company.id,
      { id: params.adviceId, deed: 'start', time: body.start_time },
      causeOf(caller, company.id, now)
    )
  )
);
handle(receiveDespatchAdvice, ({ db, company, caller, params, body, now }) => {
  const { receive_time: time } = body;
  // The user's clock may be somewhat ahead. What is no time at all isn't in the past either.
  const isPast = Date.parse(time) <= Date.parse(now) + 5 * 60_000;
  if (!isPast) {
    throw new Refusal(422, 'NOT_RECEIVED_YET', 'Goods can not have arrived in the future', {
      details: { field: 'receive_time' }
    });
  }
  const wish = { id: params.adviceId, deed: 'receive', time } as const;
  return toAdvice(db, perform(db, company.id, wish, causeOf(caller, company.id, now)));
});
handle(acceptReceiptAdvice, ({ db, company, caller, params, now }) =>
  toAdvice(
    db,
    perform(db, company.id, { id: params.adviceId, deed: 'accept' }, causeOf(caller, company.id, now))
  )
);
handle(rejectReceiptAdvice, ({ db, company, caller, params, body, now }) =>
  toAdvice(
    db,
    perform(
      db,
      company.id,
      { id: params.adviceId, deed: 'reject' },
      causeOf(caller, company.id, now, body.reason.trim())
    )
  )
);

handleSlowly(createReceiptAdvice, async ({ db, company, caller, body, now, change }) => {
  const exchange = await reachExchange(db);
  return change(() => {
    const receipt = {
      despatchId: body.despatch_advice_id,
      number: body.receipt_advice_number,
      note: body.note,
      deliveredOn: body.actual_delivery_date,
      accepted: body.items,
      exchange
    };
    return toAdvice(db, answerDespatch(db, company.id, receipt, causeOf(caller, company.id, now)));
  });
});

/** News comes by itself; what a company asks for here it has already, and is told how much that is. */
handle(syncDespatchAdvices, ({ db, company, body }) => {
  const { pib } = db.one<{ pib: string }>('SELECT pib FROM companies WHERE id = :id', { id: company.id })!;
  const period = { from: beginningOf(body.from_date), until: beginningOf(body.to_date, 1) };
  return { changes: countNewsOf(db, pib, period).all };
});
