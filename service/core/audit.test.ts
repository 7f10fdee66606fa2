import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { withoutSecrets } from './audit.ts';

test('an address loses its password, also where the text is cut, and a long letter holds nobody up', async () => {
  const address = 'https://ana:tajna7@erp.example/stock?kljuc=tajni';
  expect(withoutSecrets({ url: address })).toEqual({ url: 'https://…@erp.example/stock?…' });
  expect(withoutSecrets(' '.repeat(484) + address)).not.toContain('taj');
  expect(await workOf(() => withoutSecrets(`://${'eyJ-'.repeat(500_000)}`))).toBeLessThan(1000);
});
