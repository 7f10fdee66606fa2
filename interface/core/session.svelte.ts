import { isAxiosError } from 'axios';
import { goto, preloadCode } from '$app/navigation';
import { refreshTokens, signOut, type SignInAnswer } from '#contract/user.ts';
import { forgetPersistedKey, readPersistedKey, writePersistedKey } from '#platform/persisted-keys.ts';
import { runtime } from '#platform/desktop-bridge.ts';
import { timestampSession } from '#platform/provider.ts';
import { addresses, regionPath } from './addresses.ts';
import { companyStore } from './company-store.svelte.ts';
import { getApiBase } from './config.ts';
import { confirmDialog } from './confirm.svelte.ts';
import { connection } from './connection.svelte.ts';
import { statusOf } from './failures.ts';
import { apiClient, refreshClient, sessionHooks } from './http.ts';
import { translate } from './language.svelte.ts';
import { holdsChanges } from './leave-guard.ts';
import { forgetOwn } from './own-storage.ts';
import { decodeJwtPayload, tokenStore } from './tokens.svelte.ts';

type RefreshAnswer = { ok?: boolean; access_token?: string };

declare global {
  /** Nothing comes of it where the service has refused or wasn't reached. */
  var velmoraRenewal: Promise<RefreshAnswer | undefined> | undefined;
}

const refreshTimeLimit = 15_000;
const signOutTimeLimit = 1500;
/** Pauses before a refresh is tried again. */
const refreshRetries = [300, 1200];
/** "pending" until the service has heard of the sign-out, then "done"; gone after the next sign-in. */
const signedOutKey = 'velmora:signed-out';

let refresh: Promise<Renewal> | undefined;
let signOutCall = new AbortController();
/** Counts sign-ins and sign-outs: an answer from before the last one is worth nothing. */
let epoch = 0;
/** Who has signed in on this page: what it shows is his, also after his session has ended. */
let userOfPage: string | undefined;
/** For the first renewal: the page's head has asked for it while this code was loading (app.html). */
let renewalAtStart = globalThis.velmoraRenewal;

/** Begins the session that a successful sign-in answered. */
export function beginSession(answer: Extract<SignInAnswer, { ok: true }>) {
  epoch += 1;
  // The answer to a slow sign-out would take the new session's cookies away.
  signOutCall.abort();
  writeSignedOut(null);
  acceptToken(answer.access_token);
}

/** "over": sign in again. "unreachable": nobody knows, try again later. */
type Renewal = 'renewed' | 'over' | 'unreachable';

/** Gets a new access token; all callers share one request. */
function renewSession(): Promise<Renewal> {
  refresh ??= coordinateRefresh().finally(() => (refresh = undefined));
  return refresh;
}

export async function getNewTokens() {
  return (await renewSession()) === 'renewed';
}

/** Two windows must not spend the same refresh cookie at once. */
async function coordinateRefresh(): Promise<Renewal> {
  const atStart = renewalAtStart;
  renewalAtStart = undefined;
  if (readSignedOut()) return 'over';
  const begun = epoch;
  const isCurrent = () => begun === epoch && !readSignedOut();
  const answer = await atStart;
  if (answer) return takeAnswer(answer, isCurrent);
  try {
    // A window that hangs must not keep the others waiting for ever.
    const signal = AbortSignal.timeout(refreshTimeLimit);
    return await navigator.locks.request(`velmora:refresh:${runtime}`, { signal }, () =>
      requestTokens(isCurrent)
    );
  } catch (error) {
    console.error('Error refreshing tokens:', error);
    // A page that could not open for that comes by itself, as after any lost connection.
    if (!statusOf(error)) connection.heard(false);
    return 'unreachable';
  }
}

async function requestTokens(isCurrent: () => boolean): Promise<Renewal> {
  try {
    return takeAnswer((await postRefresh()).data, isCurrent);
  } catch (error) {
    if (statusOf(error) === 401) return 'over';
    throw error;
  }
}

function takeAnswer({ ok, access_token }: RefreshAnswer, isCurrent: () => boolean): Renewal {
  if (!ok || !access_token || !isCurrent()) return 'over';
  return acceptToken(access_token) ? 'renewed' : 'unreachable';
}

/** A lost answer may be asked for again: for a while the service repeats it for the old cookie. */
async function postRefresh(tries = 0) {
  try {
    return await refreshClient.post<RefreshAnswer>(getApiBase() + refreshTokens.path, undefined, {
      headers: { 'Content-Type': 'application/json' },
      timeout: refreshTimeLimit
    });
  } catch (error) {
    const pause = refreshRetries[tries];
    const mayPass = isAxiosError(error) && /^ERR_(NETWORK|BAD_RESPONSE)$/.test(error.code ?? '');
    if (!mayPass || pause === undefined) throw error;
    await new Promise((resolve) => setTimeout(resolve, pause));
    return postRefresh(tries + 1);
  }
}

function acceptToken(token: string) {
  const now = decodeJwtPayload(token);
  if (now && userOfPage && userOfPage !== now.user_id) {
    // Somebody else signed in in another window. What this one still sends must not be done in his name.
    location.assign('/');
    return false;
  }
  tokenStore.access = token;
  if (!now) return true;
  userOfPage = now.user_id;
  // The company and the rights that this window remembers are those of its last user.
  if (!readPersistedKey('user')?.includes(`"${now.user_id}"`)) forgetCompany();
  writePersistedKey('user', JSON.stringify({ id: now.user_id, name: now.name, type: now.type }));
  return true;
}

/** Whether a usable session exists; renews it where that helps. */
export async function isLogged(_options?: unknown) {
  return (await checkSession()) === 'signed-in';
}

export async function checkSession(): Promise<'signed-in' | 'over' | 'unreachable'> {
  const payload = decodeJwtPayload(tokenStore.access);
  if (payload && Number(payload.exp) * 1000 > Date.now() + 10_000) return 'signed-in';
  const renewal = await renewSession();
  return renewal === 'renewed' ? 'signed-in' : renewal;
}

export async function getTokens() {
  await isLogged();
  return { accessToken: tokenStore.access ?? '' };
}

/** Signs out here at once; a service that can't be reached hears of it at the next start. */
export async function logout() {
  epoch += 1;
  writeSignedOut('pending');
  await Promise.race([tellService(), new Promise((resolve) => setTimeout(resolve, signOutTimeLimit))]);
  leaveSession();
}

/** The service has ended the session: whoever signs in again comes back to where he was. */
function signInAgain() {
  // Several calls are refused at once.
  if (!tokenStore.access) return;
  epoch += 1;
  tokenStore.access = null;
  if (holdsChanges()) void signInBeside();
  else openSignIn(location.pathname + location.search);
}

/** What was typed waits here, and can be saved once another window has signed in. */
const signInBeside = () =>
  confirmDialog({
    title: translate('confirm.signedOut'),
    message: translate('confirm.signedOutMessage'),
    confirmText: translate('confirm.signIn'),
    cancelText: translate('common.cancel'),
    // The desktop opens no other page in a second window.
    onConfirm: () => void window.open(regionPath('/company/drive'))
  });

function leaveSession() {
  tokenStore.access = null;
  forgetCompany();
  writePersistedKey('user', null);
  forgetOwn();
  try {
    localStorage.removeItem('token');
    localStorage.removeItem('refresh');
  } catch {}
  openSignIn();
}

/** Loads the page anew: what it has in its memory is not for whoever signs in next. */
function openSignIn(returnTo?: string) {
  const address = addresses.login(returnTo);
  if (connection.state === 'online') location.replace(address);
  // Where no new page can be fetched, the browser would show its own error.
  else void goto(address, { replace: true });
}

function forgetCompany() {
  for (const key of ['company_id', 'company', 'permissions'] as const)
    forgetPersistedKey(key, { forgetDefault: true });
  companyStore.clear();
}

async function tellService() {
  signOutCall = new AbortController();
  try {
    await apiClient.call(signOut, { signal: signOutCall.signal });
    writeSignedOut('done');
  } catch {
    // Stays "pending".
  }
}

/** Repeats a sign-out that the service never heard of, and follows one made in another window. */
export function watchSession() {
  // Signing out must lead there also while the service is out of reach.
  setTimeout(() => void preloadCode('/login'), 20_000);
  if (readSignedOut() === 'pending') void tellService();
  addEventListener('storage', ({ key, newValue }) => {
    if (key !== signedOutKey) return;
    // Another window has signed in again.
    if (!newValue) return signOutCall.abort();
    if (!tokenStore.access) return;
    if (holdsChanges()) return signInAgain();
    epoch += 1;
    leaveSession();
  });
}

function readSignedOut() {
  try {
    return localStorage.getItem(signedOutKey);
  } catch {
    return null;
  }
}

function writeSignedOut(state: 'pending' | 'done' | null) {
  try {
    if (state) localStorage.setItem(signedOutKey, state);
    else localStorage.removeItem(signedOutKey);
  } catch {}
}

sessionHooks.renew = renewSession;
sessionHooks.end = signInAgain;
timestampSession.renew = renewSession;
