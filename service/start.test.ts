import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Endpoint } from '#contract/endpoint.ts';
import { registered } from './core/handle.ts';
import { useService } from './core/service.double.ts';

const { db } = useService();

/** Those that a module exports, by themselves or in records such as `adminRoles`. */
const endpointsIn = (exported: object): Endpoint[] =>
  Object.values(exported).flatMap((value: unknown) =>
    typeof value !== 'object' || value === null || '~kind' in value || Array.isArray(value)
      ? []
      : 'method' in value && 'path' in value
        ? [value as Endpoint]
        : endpointsIn(value)
  );

test('every request of the contract is answered, by one handler', async () => {
  const folder = join(import.meta.dirname, '../contract');
  const declared: Endpoint[] = [];
  for (const file of readdirSync(folder))
    declared.push(...endpointsIn((await import(join(folder, file))) as object));
  expect(declared.length).toBeGreaterThan(700);
  const nameOf = ({ method, path }: Endpoint) => `${method} ${path}`;
  const answered = registered.map(({ endpoint }) => endpoint);
  expect(declared.filter((endpoint) => !answered.includes(endpoint)).map(nameOf)).toEqual([]);
  const names = answered.map(nameOf);
  expect(names.filter((name, place) => names.indexOf(name) !== place)).toEqual([]);
});

test('steps come after all that exist, as they run last where these were taken before', () => {
  const known = readFileSync(join(import.meta.dirname, 'steps.txt'), 'utf8')
    .trim()
    .split('\n');
  const defined = db()
    .all<{ feature: string }>("SELECT feature FROM table_steps WHERE feature GLOB '20*' ORDER BY feature")
    .map(({ feature }) => feature);
  // A new one gets its line at the end of the list. Where that isn't its place, it needs a later day.
  expect(known).toEqual(defined);
});
