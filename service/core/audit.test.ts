import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { withoutSecrets } from './audit.ts';

test('of long lists the log keeps the beginning, however deep they lie', () => {
  const lines = Array.from({ length: 5000 }, (_, number) => ({ name: `Artikal ${number}`, price: number }));
  const kept = withoutSecrets({ number: '7/2027', lines }) as { number: string; lines: unknown[] };
  expect(kept).toMatchObject({ number: '7/2027', lines: { length: 21, 0: lines[0], 20: '+4980' } });
  const nested = Array.from({ length: 50 }, () => Array.from({ length: 50 }, () => lines));
  expect(JSON.stringify(withoutSecrets({ nested })).length).toBeLessThan(20_000);
});

test('an address loses its password, also where the text is cut, and a long letter holds nobody up', async () => {
  const address = 'https://ana:tajna7@erp.example/stock?kljuc=tajni';
  expect(withoutSecrets({ url: address })).toEqual({ url: 'https://…@erp.example/stock?…' });
  expect(withoutSecrets(' '.repeat(484) + address)).not.toContain('taj');
  expect(await workOf(() => withoutSecrets(`://${'eyJ-'.repeat(500_000)}`))).toBeLessThan(1000);
});
