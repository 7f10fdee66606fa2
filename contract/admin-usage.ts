import Type, { type Static } from 'typebox';
import { endpoint, operator } from './endpoint.ts';
import { Id } from './shapes.ts';

/** "2026-06". */
export const Month = Type.String({ pattern: '^\\d{4}-(0[1-9]|1[0-2])$' });

const ofMonth = {
  month: Month,
  /** Those that can be chosen: the present one, and all with figures. */
  months: Type.Array(Month)
};
const Company = { company_id: Id, company_name: Type.String() };
const query = Type.Object({ month: Type.Optional(Month) });

/** Lists name those who use most; the counts beside them are of all. */
export const mostListed = 200;

export const getAiUsage = endpoint('GET', '/admin/usage/ai', {
  access: operator,
  query,
  answer: Type.Object({
    ...ofMonth,
    calls: Type.Integer(),
    data: Type.Array(Type.Object({ ...Company, calls: Type.Integer() }))
  })
});
export type AiUsage = Static<(typeof getAiUsage)['answer']>;

export const getOcrUsage = endpoint('GET', '/admin/usage/ocr', {
  access: operator,
  query,
  answer: Type.Object({
    ...ofMonth,
    company_count: Type.Integer(),
    pages: Type.Integer(),
    documents: Type.Integer(),
    /** Files whose text is still to be read, now. */
    waiting: Type.Integer(),
    data: Type.Array(Type.Object({ ...Company, pages: Type.Integer(), documents: Type.Integer() }))
  })
});
export type OcrUsage = Static<(typeof getOcrUsage)['answer']>;

export const getApiUsageOfAll = endpoint('GET', '/admin/usage/api', {
  access: operator,
  query: Type.Object({ days: Type.Optional(Type.Integer({ minimum: 1, maximum: 366 })) }),
  answer: Type.Object({
    data: Type.Array(
      Type.Object({ ...Company, calls: Type.Integer(), errors: Type.Integer(), last_day: Type.String() })
    )
  })
});
export type ApiUsage = Static<(typeof getApiUsageOfAll)['answer']>;
