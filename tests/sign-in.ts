import { defaultSamplePassword } from '#service/samples.ts';

/** Signs a sample user in. With the headers that come back he calls the service himself, past the page. */
export async function signIn(address: string, login: string) {
  const answer = await fetch(`${address}/v1/user/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ login, password: defaultSamplePassword })
  });
  const { access_token: token } = (await answer.json()) as { access_token: string };
  return { Authorization: `Bearer ${token}` };
}
