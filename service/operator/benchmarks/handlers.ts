/*
 * Measures once a week how well invoices were read, by holding first readings against the
 * confirmed ones, and keeps each result as a row. The job fills one Measurement part by part and
 * writes only at the end; the handler returns the latest rows with the time of the next run,
 * worked out from the same timetable.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import { getBenchmarks, type BenchmarkRun } from '#contract/admin-benchmarks.ts';
import { nextTime } from '../../core/clock.ts';
import { defineTables } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, growingPauses } from '../../core/jobs.ts';
import { readingsConfirmedIn } from '../../purchases/first-readings.ts';
import { Measurement } from './measure.ts';

defineTables('benchmarks', [
  `CREATE TABLE benchmark_runs (
     id TEXT PRIMARY KEY, at TEXT NOT NULL, documents INTEGER NOT NULL,
     gate_status TEXT NOT NULL, gate_failures TEXT NOT NULL, fields TEXT NOT NULL
   );
   CREATE INDEX benchmark_runs_by_time ON benchmark_runs (at);`
]);

/** Mondays, before anybody works. */
const timetable = '0 4 * * 1';
/** A single week would have too few invoices. */
const measuredDays = 90;
/**
 * At one run a week this is about half a year.
 */
const mostShown = 26;

defineJob<{ until: string }>(
  'READING_BENCHMARK',
  async ({ service }, { until }) => {
    // The span is far longer than the week between runs, so one invoice counts in several of them.
    const since = new Date(Date.parse(until) - measuredDays * dayLength).toISOString();
    const measurement = new Measurement();
    for (const part of readingsConfirmedIn(service.db, since, until)) {
      for (const { read, confirmed } of part) measurement.add(read, confirmed);
      // Gives other work a turn between parts. The service may have closed meanwhile, so that is
      // checked before the database is touched again, and a run broken off here leaves no row.
      await nextTurn();
      if (service.closed) return;
    }
    // Begun anew after a crash, it is still the run of this week.
    service.db.run('DELETE FROM benchmark_runs WHERE at = :until', { until });
    const { documents, fields, gate } = measurement;
    service.db.insert('benchmark_runs', {
      ...{ id: newId(), at: until, documents, gate_status: gate.gate_status },
      ...{ gate_failures: JSON.stringify(gate.gate_failures), fields: JSON.stringify(fields) }
    });
  },
  {
    clock: timetable,
    canStop: false,
    retryAfter: growingPauses,
    title: 'notifications.jobs.readingBenchmark'
  }
);

/**
 * Both lists lie in the table as JSON text and are parsed before they go out.
 */
type Row = Omit<BenchmarkRun, 'gate_failures' | 'fields'> & { gate_failures: string; fields: string };

handle(getBenchmarks, ({ db, now }) => ({
  schedule: { next_benchmark_at: nextTime(timetable, now) },
  runs: db
    .all<Row>('SELECT * FROM benchmark_runs ORDER BY at DESC LIMIT :mostShown', { mostShown })
    .map((row) => ({
      ...row,
      gate_failures: JSON.parse(row.gate_failures) as BenchmarkRun['gate_failures'],
      fields: JSON.parse(row.fields) as BenchmarkRun['fields']
    }))
}));
