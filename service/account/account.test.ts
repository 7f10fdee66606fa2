import { randomUUID } from 'node:crypto';
import { request } from 'node:http';
import { TOTP } from 'otpauth';
import { expect, test } from 'vitest';
import { hashSecret } from '../core/access.ts';
import { sendMail } from '../core/outbox.ts';
import { useVisitors } from './visitors.double.ts';

const { newBrowser, register, proveAddress, lastMail, db, address, outbox } = useVisitors();

const codeIn = (mail: string) => /\b\d{6}\b/.exec(mail)?.[0] ?? '';
/** What changes the second factor takes besides an open session. */
const shown = { password_or_code: 'prva lozinka' };
const tokenIn = (mail: string) => /token=([\w-]+)/.exec(mail)?.[1] ?? '';

/** Somebody fails to sign in at another machine. */
const fail = (login: string, ip: string) =>
  db().insert('login_history', {
    id: randomUUID(),
    at: new Date().toISOString(),
    login,
    failure_reason: 'INVALID_CREDENTIALS',
    ip,
    user_agent: ''
  });

test.each([
  ['a wrong password', 'milica.saric', 'pogresna', 401, 'INVALID_CREDENTIALS'],
  ['a stranger', 'niko', 'velmora2026', 401, 'INVALID_CREDENTIALS'],
  ['an address of two accounts', 'kancelarija@vrsacmetal.rs', 'velmora2026', 401, 'LOGIN_USERNAME_REQUIRED'],
  ['a disabled account', 'marko.stojic', 'velmora2026', 403, 'ACCOUNT_DISABLED'],
  ['a blank address, which some accounts have', ' ', 'velmora2026', 400, 'INVALID_REQUEST']
])('%s is refused with its own code', async (_case, login, password, status, code) => {
  expect(await newBrowser().signIn(login, password)).toMatchObject({ status, code });
});

test('guessing ends after eight tries, also when all are sent at once', async () => {
  const { username, signIn } = await register();
  const answers = await Promise.all(Array.from({ length: 20 }, () => signIn(username, 'pogodak?')));
  expect(answers.filter(({ status }) => status === 401).length).toBeLessThanOrEqual(8);
  expect(await signIn(username, 'prva lozinka')).toMatchObject({ status: 429, code: 'TOO_MANY_TRIES' });
});

test('an account of one’s own with a stranger’s address buys no new guesses of his password', async () => {
  const { email } = await register();
  const attacker = await register({ email });
  const guess = () => newBrowser().signIn(email, 'pogodak?');
  for (let tries = 0; tries < 8; tries += 1) expect(await guess()).toMatchObject({ status: 401 });
  expect(await attacker.signIn(attacker.username, attacker.password)).toMatchObject({ ok: true });
  expect(await guess()).toMatchObject({ status: 429 });
});

test('a second account with somebody’s address keeps him neither out nor from signing in by it', async () => {
  const owner = await register();
  await proveAddress(owner);
  const stranger = await register({ email: owner.email, password: 'druga lozinka' });
  expect(await newBrowser().signIn(owner.email, owner.password)).toMatchObject({ ok: true });
  for (let tries = 0; tries < 8; tries += 1) fail(owner.email, '203.0.113.7');
  expect(await newBrowser().signIn(owner.email, owner.password)).toMatchObject({ ok: true });

  for (let number = 0; number < 8; number += 1) await register({ email: owner.email });
  expect(await newBrowser().signIn(owner.email, owner.password)).toMatchObject({ ok: true });
  expect(await newBrowser().signIn(stranger.username, stranger.password)).toMatchObject({ ok: true });
});

test('a copied cookie ends the session when its owner comes with the old one, however late', async () => {
  const owner = await register();
  const refresh = ({ call }: Pick<typeof owner, 'call'>) => call('POST', '/user/refresh-tokens');
  const windows = [owner.copy(), owner.copy(), owner.copy()];
  await refresh(owner);
  await refresh(owner);
  for (const window of windows) expect(await refresh(window), 'opened at once').toMatchObject({ ok: true });

  const thief = owner.copy();
  for (let times = 0; times < 3; times += 1) expect(await refresh(thief)).toMatchObject({ ok: true });
  db().run('UPDATE sessions SET replaced_at = :then WHERE revoked_at IS NULL', {
    then: new Date(Date.now() - 60_000).toISOString()
  });
  expect(await refresh(owner)).toMatchObject({ status: 401, code: 'SESSION_EXPIRED' });
  expect(await refresh(thief)).toMatchObject({ status: 401 });
  expect(await thief.call('GET', '/user/me')).toMatchObject({ status: 401 });
});

test('a session goes on whose cookie is from before cookies named their session', async () => {
  const { username } = await register();
  db().run(
    `UPDATE sessions SET refresh_hash = :hash WHERE user_id = (SELECT id FROM users WHERE username = :username)`,
    { hash: hashSecret('older'), username }
  );
  const refresh = () =>
    newBrowser(new Map([['refresh_token', 'older']])).call('POST', '/user/refresh-tokens');
  expect(await refresh()).toMatchObject({ ok: true });
  expect(await refresh(), 'after a lost answer').toMatchObject({ ok: true });
});

test('mailed links lead to this service, whatever port a caller names, and a subject is one line', async () => {
  const { email } = await register();
  const body = JSON.stringify({ login: email });
  const headers = { Host: 'localhost:6666', 'Content-Type': 'application/json' };
  const { port } = new URL(address());
  await new Promise((resolve) =>
    request(`${address()}/v1/user/password-links`, { method: 'POST', headers }, resolve).end(body)
  );
  expect(lastMail(email)).toContain(`http://localhost:${port}/reset-password?token=`);

  sendMail(db(), { to: email, subject: 'Firma\r\nBcc: svi@primer.rs', text: '' });
  expect(db().one('SELECT subject FROM mails ORDER BY id DESC LIMIT 1')).toEqual({
    subject: 'Firma Bcc: svi@primer.rs'
  });
});

test('the outbox and what lies in it open by their whole address only', async () => {
  const { email, call } = await register();
  await call('POST', '/user/password-links', { login: email });
  // A copy of the database opens no account either.
  const { text } = db().one<{ text: string }>('SELECT text FROM mails ORDER BY id DESC LIMIT 1')!;
  expect(text).not.toContain('token');
  const statusOf = async (path: string) => (await fetch(address() + path)).status;
  for (const path of ['/outbox', '/outbox?key=', '/outbox?key=x&key=y', '/outbox/1/0'])
    expect(await statusOf(path)).toBe(403);
  expect(await (await fetch(outbox())).text()).toContain(email);
});

test('a registered user is signed in, and his name is taken', async () => {
  const { call, username, answer } = await register();
  expect(answer.status).toBe(200);
  expect(await call('GET', '/user/me')).toMatchObject({ username, type: 'user' });
  expect((await register({ username: username.toUpperCase() })).answer).toMatchObject({
    status: 409,
    code: 'USERNAME_TAKEN',
    field: 'username'
  });
  expect((await register({ password: 'kratka' })).answer).toMatchObject({ code: 'PASSWORD_TOO_SHORT' });
  expect((await register({ email: 'vera' })).answer).toMatchObject({ status: 400, field: 'email' });
});

test('the second factor by authenticator app: enabled, asked for, replaced by a recovery code', async () => {
  const { call, signIn, username } = await register();
  const { secret } = await call('POST', '/user/two-factor/authenticator', shown);
  const codeAt = (timestamp: number) => new TOTP({ secret }).generate({ timestamp });
  const enable = (code: string) => call('POST', '/user/two-factor/authenticator/enable', { code });

  expect(await enable('000000')).toMatchObject({ status: 422, code: 'CODE_INVALID' });
  expect(await call('GET', '/user/two-factor')).toMatchObject({ methods: [] });
  const now = Date.now();
  const { recovery_codes: recoveryCodes } = await enable(codeAt(now));
  expect(recoveryCodes).toHaveLength(10);

  const other = newBrowser();
  const confirm = (challenge: string, code: string, more = {}) =>
    other.call('POST', '/user/login/two-factor', { challenge, method_type: 'authenticator', code, ...more });
  const first = await other.signIn(username, 'prva lozinka');
  expect(first).toMatchObject({ ok: false, methods: [{ method_type: 'authenticator' }] });
  expect(await confirm(first.challenge, codeAt(now)), 'a code counts once').toMatchObject({
    status: 401,
    code: 'CODE_USED'
  });
  expect(await confirm(first.challenge, codeAt(now + 30_000), { trust_device: true })).toMatchObject({
    ok: true
  });
  expect(await other.signIn(username, 'prva lozinka'), 'on the trusted device').toMatchObject({ ok: true });

  const { challenge } = await signIn(username, 'prva lozinka');
  const [recoveryCode = ''] = recoveryCodes;
  expect(await confirm(challenge, recoveryCode.toUpperCase())).toMatchObject({ ok: true });
  const { challenge: next } = await signIn(username, 'prva lozinka');
  expect(await confirm(next, recoveryCode), 'a recovery code works once').toMatchObject({ status: 401 });
});

test('codes by e-mail go to an address that the user has shown to be his', async () => {
  const { call, signIn, username } = await register();
  await call('POST', '/user/two-factor/email', { email: 'kodovi@primer.rs', ...shown });
  expect((await signIn(username, 'prva lozinka')).ok, 'not active yet').toBe(true);
  const code = codeIn(lastMail('kodovi@primer.rs'));
  expect(await call('POST', '/user/two-factor/email/enable', { code })).toMatchObject({ status: 200 });

  const { challenge } = await signIn(username, 'prva lozinka');
  const confirm = (typed: string) =>
    call('POST', '/user/login/two-factor', { challenge, method_type: 'email', code: typed });
  const sent = codeIn(lastMail('kodovi@primer.rs'));
  expect(await confirm(sent === '000000' ? '111111' : '000000')).toMatchObject({ code: 'CODE_INVALID' });
  expect(await confirm(sent)).toMatchObject({ ok: true });
});

test('whom no mail reaches hears that, and comes in another way, but strangers learn nothing', async () => {
  const { call, signIn, username } = await register();
  const setUp = (email: string) => call('POST', '/user/two-factor/email', { email, ...shown });
  expect(await setUp('refused@primer.rs')).toMatchObject({ code: 'EMAIL_REFUSED' });
  await setUp('zauzeti@primer.rs');
  const code = codeIn(lastMail('zauzeti@primer.rs'));
  const { recovery_codes: codes } = await call('POST', '/user/two-factor/email/enable', { code });
  db().run("UPDATE two_factor_methods SET email = 'busy@primer.rs' WHERE email = 'zauzeti@primer.rs'");

  const { challenge, ...answer } = await signIn(username, 'prva lozinka');
  expect(answer).toMatchObject({ email_status: 'failed' });
  const again = () => call('POST', '/user/login/two-factor/send', { challenge });
  for (let times = 0; times < 2; times += 1) expect(await again()).toMatchObject({ code: 'EMAIL_BUSY' });
  const recovery = { challenge, method_type: 'email', code: codes[0] };
  expect(await call('POST', '/user/login/two-factor', recovery)).toMatchObject({ ok: true });

  db().run("UPDATE users SET email = 'busy@primer.rs' WHERE username = :username", { username });
  const ask = (login: string) => newBrowser().call('POST', '/user/password-links', { login });
  const known = await ask(username);
  expect(known).toEqual(await ask('niko.nikad'));
  expect(db().one("SELECT 1 FROM password_links WHERE email = 'busy@primer.rs'")).toBeUndefined();
});

test('new challenges buy no new guesses of the second factor', async () => {
  const { call, signIn, username } = await register();
  await call('POST', '/user/two-factor/email', { email: 'ceta@primer.rs', ...shown });
  await call('POST', '/user/two-factor/email/enable', { code: codeIn(lastMail('ceta@primer.rs')) });
  const guess = async () => {
    const { challenge } = await signIn(username, 'prva lozinka');
    const code = '1234567';
    return challenge
      ? call('POST', '/user/login/two-factor', { challenge, method_type: 'email', code })
      : undefined;
  };
  for (let tries = 0; tries < 8; tries += 1) expect(await guess()).toMatchObject({ code: 'CODE_INVALID' });
  expect(await guess()).toBeUndefined();
});

test('whoever reads the mail of an account gets no new guesses of its second factor by new passwords', async () => {
  const { call, username, email } = await register();
  const { secret } = await call('POST', '/user/two-factor/authenticator', shown);
  await call('POST', '/user/two-factor/authenticator/enable', { code: new TOTP({ secret }).generate() });
  const { id: user_id } = await call('GET', '/user/me');
  const guess = async (password: string) => {
    const thief = newBrowser();
    await thief.call('POST', '/user/password-links', { login: email });
    await thief.call('POST', `/user/password-links/${tokenIn(lastMail(email))}`, { user_id, password });
    const { challenge, ...answer } = await thief.signIn(username, password);
    if (!challenge) return answer;
    return thief.call('POST', '/user/login/two-factor', {
      challenge,
      method_type: 'authenticator',
      code: '12345678'
    });
  };
  for (let tries = 0; tries < 8; tries += 1)
    expect(await guess(`lozinka ${tries}`)).toMatchObject({ code: 'CODE_INVALID' });
  expect(await guess('lozinka 9')).toMatchObject({ status: 429 });
});

test('an open session alone doesn’t change the second factor, and its owner hears of each change', async () => {
  const { call, email } = await register();
  const wrong = { password_or_code: 'pogodak?' };
  const refused = { status: 422, code: 'OWNER_NOT_SHOWN' };
  expect(await call('POST', '/user/two-factor/authenticator', wrong)).toMatchObject(refused);
  const { secret } = await call('POST', '/user/two-factor/authenticator', shown);
  const now = Date.now();
  const codeAt = (timestamp: number) => new TOTP({ secret }).generate({ timestamp });
  const { recovery_codes: codes } = await call('POST', '/user/two-factor/authenticator/enable', {
    code: codeAt(now)
  });
  expect(lastMail(email)).toContain('uključen je nov način');

  expect(await call('POST', '/user/two-factor/email', { email: 'x@primer.rs', ...wrong })).toMatchObject(
    refused
  );
  expect(lastMail('x@primer.rs')).toBe('');
  expect(await call('POST', '/user/recovery-codes', wrong)).toMatchObject(refused);
  expect(await call('DELETE', '/user/two-factor/authenticator', wrong)).toMatchObject(refused);
  const renewed = await call('POST', '/user/recovery-codes', { password_or_code: codes[0] });
  expect(renewed.recovery_codes, 'a recovery code, too').toHaveLength(10);
  const disable = () =>
    call('DELETE', '/user/two-factor/authenticator', { password_or_code: codeAt(now + 30_000) });
  expect(await disable()).toMatchObject({ status: 200 });
  expect(lastMail(email)).toContain('isključen');
});

test('a setup mails a few codes, to however many addresses they go', async () => {
  const { call } = await register();
  const send = (number: number) =>
    call('POST', '/user/two-factor/email', { email: `tudja.${number % 2}@primer.rs`, ...shown });
  for (let number = 0; number < 5; number += 1) expect(await send(number)).toMatchObject({ status: 200 });
  expect(await send(5)).toMatchObject({ status: 429, code: 'TOO_MANY_CODES' });
});

test('a mailed link sets a new password once, for an account with that address', async () => {
  const email = 'zajednicka@primer.rs';
  const first = await register({ email });
  const second = await register({ email });
  const stranger = await register();
  await first.call('POST', '/user/password-links', { login: 'niko@primer.rs' });
  await first.call('POST', '/user/password-links', { login: email });
  const path = `/user/password-links/${tokenIn(lastMail(email))}`;

  const anybody = newBrowser();
  const { accounts } = await anybody.call('GET', path);
  const idOf = (username: string) => accounts.find((account) => account.username === username)?.user_id;
  expect(accounts).toHaveLength(2);
  const password = 'nova lozinka';
  const { id: strangerId } = await stranger.call('GET', '/user/me');
  expect(await anybody.call('POST', path, { user_id: strangerId, password })).toMatchObject({ status: 403 });
  expect(await anybody.call('POST', path, { user_id: idOf(second.username), password })).toMatchObject({
    status: 200
  });

  expect(await anybody.call('GET', path)).toMatchObject({ status: 404, code: 'PASSWORD_LINK_INVALID' });
  expect(await second.call('GET', '/user/me'), 'his old session').toMatchObject({ status: 401 });
  expect(await first.call('GET', '/user/me')).toMatchObject({ status: 200 });
  expect(await anybody.signIn(second.username, password)).toMatchObject({ ok: true });
  expect(await anybody.signIn(first.username, password)).toMatchObject({ status: 401 });
});

test('a sign-in with the old password that still waits for its code ends with that password', async () => {
  const { call, username, email, password } = await register();
  const { secret } = await call('POST', '/user/two-factor/authenticator', shown);
  const { recovery_codes: codes } = await call('POST', '/user/two-factor/authenticator/enable', {
    code: new TOTP({ secret }).generate()
  });
  const thief = newBrowser();
  const { challenge } = await thief.signIn(username, password);
  const { id: user_id } = await call('GET', '/user/me');
  await call('POST', '/user/password-links', { login: email });
  const link = `/user/password-links/${tokenIn(lastMail(email))}`;
  await newBrowser().call('POST', link, { user_id, password: 'nova lozinka' });
  expect(
    await thief.call('POST', '/user/login/two-factor', {
      challenge,
      method_type: 'authenticator',
      code: codes[0]
    })
  ).toMatchObject({ status: 401, code: 'CHALLENGE_EXPIRED' });
});

test('what a browser repeats after a lost answer succeeds again', async () => {
  const { call, answer, ...account } = await register();
  expect(answer.ok).toBe(true);
  expect(await newBrowser().call('POST', '/user/register', account)).toMatchObject({ ok: true });

  await call('POST', '/user/two-factor/email', { email: 'dvaput@primer.rs', ...shown });
  const code = codeIn(lastMail('dvaput@primer.rs'));
  for (const _time of [1, 2]) {
    const { recovery_codes } = await call('POST', '/user/two-factor/email/enable', { code });
    expect(recovery_codes).toHaveLength(10);
  }

  const { id: user_id } = await call('GET', '/user/me');
  await call('POST', '/user/password-links', { login: account.email });
  const path = `/user/password-links/${tokenIn(lastMail(account.email))}`;
  const change = (password: string) => newBrowser().call('POST', path, { user_id, password });
  expect(await change('nova lozinka')).toMatchObject({ status: 200 });
  expect(await change('nova lozinka')).toMatchObject({ status: 200 });
  expect(await change('jos novija')).toMatchObject({ status: 404 });
});

test('sessions: the others end at once, the own one stays', async () => {
  const { call, signIn, username } = await register();
  const other = newBrowser();
  await other.signIn(username, 'prva lozinka');
  await signIn(username, 'pogresna');
  const { sessions, total } = await call('GET', '/user/sessions?per_page=1');
  expect(total).toBe(2);
  expect(sessions).toMatchObject([{ current: true, active: true }]);

  await call('DELETE', '/user/sessions');
  expect(await other.call('GET', '/user/me')).toMatchObject({ status: 401 });
  expect(await call('GET', '/user/login-history')).toMatchObject({
    total: 3,
    items: [{ failure_reason: 'INVALID_CREDENTIALS' }, { failure_reason: null }, { failure_reason: null }]
  });
});

test('preferences are kept with the account, each by itself', async () => {
  const { call } = await register();
  const unset = { language: null, layout_mode: null, theme: null, setup_completed: false };
  expect(await call('GET', '/user/preferences')).toMatchObject(unset);
  await call('PATCH', '/user/preferences', { theme: 'dark', setup_completed: true });
  const answer = await call('PATCH', '/user/preferences', { language: 'de' });
  expect(answer).toMatchObject({ language: 'de', layout_mode: null, theme: 'dark', setup_completed: true });
});

test('repeating a registration is no way around the second factor, nor to guess a password', async () => {
  const owner = await register();
  const repeat = (account: object) => newBrowser().call('POST', '/user/register', account);
  await owner.call('POST', '/user/two-factor/email', { email: 'ponovo@primer.rs', ...shown });
  await owner.call('POST', '/user/two-factor/email/enable', { code: codeIn(lastMail('ponovo@primer.rs')) });
  expect(await repeat(owner)).toMatchObject({ status: 409, code: 'USERNAME_TAKEN' });

  const other = await register();
  const guess = { ...other, password: 'pogodak?' };
  for (let tries = 0; tries < 8; tries += 1) expect(await repeat(guess)).toMatchObject({ status: 409 });
  expect(await repeat(other)).toMatchObject({ status: 429 });
});

test('guesses elsewhere, or of unknown names, lock nobody out where he has signed in before', async () => {
  const { username, password, signIn } = await register();
  for (let tries = 0; tries < 60; tries += 1) fail(`niko.${tries}`, '127.0.0.1');
  for (let tries = 0; tries < 8; tries += 1) fail(username, '203.0.113.7');
  expect(await signIn(username, password)).toMatchObject({ ok: true });
  expect(await signIn('petar.ilic'), 'who was never here').toMatchObject({ status: 429 });
  db().run("DELETE FROM login_history WHERE login LIKE 'niko.%'");
});

test('a link asked for by user name serves that account alone, also where colleagues share an address', async () => {
  const email = 'prijem@primer.rs';
  const [first, second] = [await register({ email }), await register({ email })];
  await first.call('POST', '/user/password-links', { login: second.username });
  const { accounts } = await first.call('GET', `/user/password-links/${tokenIn(lastMail(email))}`);
  expect(accounts).toMatchObject([{ username: second.username }]);
});

test('the secret of an authenticator app is nowhere to be read in the database', async () => {
  const { call } = await register();
  const { secret } = await call('POST', '/user/two-factor/authenticator', shown);
  const code = new TOTP({ secret }).generate();
  expect(await call('POST', '/user/two-factor/authenticator/enable', { code })).toMatchObject({
    status: 200
  });
  const kept = ['two_factor_methods', 'two_factor_enrolments'].map((table) =>
    db().all(`SELECT secret FROM ${table}`)
  );
  expect(JSON.stringify(kept)).not.toContain(secret);
});
