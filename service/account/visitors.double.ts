import type { ResetAccount } from '#contract/user-security.ts';
import type { CallContext } from '../core/handle.ts';
import { useService } from '../core/service.double.ts';

/** What the tests take from answers to go on with. */
type Answer = {
  status: number;
  ok?: boolean;
  id: string;
  access_token?: string;
  challenge: string;
  secret: string;
  recovery_codes: string[];
  accounts: ResetAccount[];
  password_token: string | null;
  sessions: unknown[];
  total: number;
};

/** A running service for the tests of one file, and people who come to it by a browser, with or without an account. */
export function useVisitors() {
  const { service, address, outbox, db, callWith, lastMail } = useService();
  let lastNumber = 0;

  /** Keeps its cookies, and its token once somebody has signed in. */
  function newBrowser(cookies = new Map<string, string>()) {
    let token = '';
    const call = async (method: string, path: string, body?: object): Promise<Answer> => {
      const send = callWith({
        ...(token && { Authorization: `Bearer ${token}` }),
        Cookie: [...cookies].map(([name, value]) => `${name}=${value}`).join('; ')
      });
      const { status, headers, body: sent } = await send(method, path, body);
      const answer: Answer = sent;
      for (const cookie of headers.getSetCookie()) {
        const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
        if (value) cookies.set(name, value);
        else cookies.delete(name);
      }
      token = answer.access_token ?? token;
      return { ...answer, status };
    };
    return {
      call,
      /** With the same cookies from now on, as of a thief. */
      copy: () => newBrowser(new Map(cookies)),
      signIn: (login: string, password = 'velmora2026') => call('POST', '/user/login', { login, password })
    };
  }

  /** Registers somebody new, signed in in a browser of his own. */
  async function register(fields: object = {}) {
    const browser = newBrowser();
    const username = `novi.${(lastNumber += 1)}`;
    const account = {
      first_name: 'Vera',
      last_name: 'Novak',
      email: `${username}@primer.rs`,
      username,
      password: 'prva lozinka',
      terms_accepted: true,
      ...fields
    };
    const answer = await browser.call('POST', '/user/register', account);
    return { ...browser, ...account, answer };
  }

  /** Shows that his address is his own, by the link that was mailed there. */
  async function proveAddress({ call, email, password }: Awaited<ReturnType<typeof register>>) {
    await call('POST', '/user/password-links', { login: email });
    const path = `/user/password-links/${/token=([\w-]+)/.exec(lastMail(email))?.[1]}`;
    const { id: user_id } = await call('GET', '/user/me');
    await call('POST', path, { user_id, password });
  }

  /** What a feature has at hand while it answers a call. */
  const context = () =>
    ({
      db: db(),
      service: service(),
      now: new Date().toISOString(),
      headers: { host: URL.parse(address())?.host }
    }) as unknown as CallContext;

  return { newBrowser, register, proveAddress, lastMail, context, db, address, outbox };
}
