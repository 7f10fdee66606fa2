import Type, { type Static } from 'typebox';
import { endpoint, operator } from './endpoint.ts';
import { readFields } from './incoming-invoices.ts';
import { Id, Instant } from './shapes.ts';

/** "total_read" is held against what the lines come to; "items" are right when nobody had to change one. */
export const benchmarkFields = [...readFields, 'items'] as const;
export type BenchmarkField = (typeof benchmarkFields)[number];

const Field = Type.Enum([...benchmarkFields]);

/** Of how many invoices a field was read as people have confirmed it. */
export const FieldResult = Type.Object({
  field: Field,
  right: Type.Integer(),
  wrong: Type.Integer(),
  /** Nothing was read where there was something. */
  missed: Type.Integer()
});
export type FieldResult = Static<typeof FieldResult>;

export const BenchmarkRun = Type.Object({
  id: Id,
  at: Instant,
  documents: Type.Integer(),
  /** Too few invoices say nothing: the gate hasn't run. */
  gate_status: Type.Enum(['passed', 'failed', 'not_run']),
  /** Fields that were read right too rarely; shares from 0 to 1. */
  gate_failures: Type.Array(Type.Object({ field: Field, share: Type.Number(), required: Type.Number() })),
  /** Those for which there was something to measure. */
  fields: Type.Array(FieldResult)
});
export type BenchmarkRun = Static<typeof BenchmarkRun>;

/** How well invoices are read, measured weekly; the newest run first. */
export const getBenchmarks = endpoint('GET', '/admin/benchmarks', {
  access: operator,
  answer: Type.Object({
    schedule: Type.Object({ next_benchmark_at: Instant }),
    runs: Type.Array(BenchmarkRun)
  })
});
