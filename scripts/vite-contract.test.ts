import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Bytes, type Endpoint } from '#contract/endpoint.ts';
import { contractWithoutSchemas } from './vite-contract.ts';

const folder = join(import.meta.dirname, '../contract');
const files = readdirSync(folder).filter(
  (name) => name.endsWith('.ts') && !/^endpoint\.|\.test\./.test(name)
);
const { handler: slim } = contractWithoutSchemas().transform as unknown as {
  handler: (code: string, id: string) => { code: string };
};

test('the page knows which requests may be sent again, and which answer a file', async () => {
  for (const file of files) {
    const path = join(folder, file);
    const values = Object.values((await import(path)) as object) as object[];
    // Some stand together in an object.
    const all = values.flatMap((value) => [value, ...Object.values(value)]) as (Partial<Endpoint> | null)[];
    const requests = all.filter((value) => value?.method && value.path);
    const { code } = slim(readFileSync(path, 'utf8'), path);
    const count = (part: string) =>
      code.match(new RegExp(`\\{ [^{}]*${part}[^{}]* \\}\\)`, 'g'))?.length ?? 0;
    expect({ file, repeatable: count('isRepeatable: true'), bytes: count('answer: Bytes') }).toEqual({
      file,
      repeatable: requests.filter((request) => request?.isRepeatable).length,
      bytes: requests.filter((request) => request?.answer === Bytes).length
    });
  }
});
