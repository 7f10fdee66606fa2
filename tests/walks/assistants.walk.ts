import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished } from 'vitest';
import { loseAnswer, walk } from '#tests/walk.ts';

walk('a user opens one folder to an assistant, which gets its code', async ({ running, open }) => {
  const program = createServer((_, answer) => answer.end('Connected')).listen(0, '127.0.0.1');
  onTestFinished(() => void program.close());
  await once(program, 'listening');
  const address = `http://127.0.0.1:${(program.address() as AddressInfo).port}/callback`;
  const registered = await fetch(`${running.address}/v1/oauth/register`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ client_name: 'Pomoćnik', redirect_uris: [address] })
  });
  const { client_id: clientId } = (await registered.json()) as { client_id: string };
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: address,
    response_type: 'code',
    code_challenge: 'a'.repeat(43),
    code_challenge_method: 'S256',
    state: 'mine'
  });
  const page = await open(`/v1/oauth/authorize?${query}`, { user: 'milica.saric' });
  await page.getByText(new URL(address).host).waitFor();
  const allow = page.getByRole('button', { name: 'Dozvoli' });
  expect(await allow.isDisabled()).toBe(true);
  await page.getByRole('treeitem', { name: 'Ugovori' }).click();
  await page.getByText('Disk firme / Ugovori').waitFor();
  await page.route('**/authorization/approve', loseAnswer, { times: 1 });
  await allow.click();
  await page.getByRole('button', { name: 'Pokušaj ponovo' }).click();
  await allow.click();
  await page.getByText('Connected').waitFor();
  const answer = new URL(page.url()).searchParams;
  expect([answer.get('state'), answer.get('code')?.slice(0, 3)]).toEqual(['mine', 'vc_']);
});
