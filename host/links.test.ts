import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { addWasmEvalToCsp } from './content-security.ts';
import { normalizeDeepLink } from './deep-links.ts';
import { isDriveAddress, isSignInAddress, mayLeadTo } from './outside-links.ts';
import { readStartArguments } from './start-arguments.ts';

vi.mock('electron', () => import('./electron.double.ts'));

const id = 'a'.repeat(16);
test.each([
  [`velmora://s/${id}`, `velmora://s/${id}`],
  [`VELMORA://S//${id}`, `velmora://s/${id}`],
  [`velmora://s/${id.slice(1)}`, null],
  [`velmora://s/${id}.`, null],
  [`velmora://s/${id}%E0%A4%A`, null],
  [`velmora://me:secret@open/?a=1`, null],
  [`https://s/${id}`, null],
  ['velmora:open', null],
  ['velmora://open?oauth=drive&status=error', 'velmora://open?oauth=drive&status=error'],
  [`velmora://open?a=${'a'.repeat(2048)}`, null],
  ['no link', null],
  [undefined, null]
])('the link %s is taken as %s', (text, link) => {
  expect(normalizeDeepLink(text)).toBe(link);
});

test.each([
  ["script-src 'self' ; img-src *;", "script-src 'self' 'wasm-unsafe-eval'; img-src *"],
  ["script-src 'WASM-unsafe-eval'", "script-src 'WASM-unsafe-eval'"],
  ["default-src 'self' app:", "default-src 'self' app:; script-src 'self' app: 'wasm-unsafe-eval'"],
  ['img-src *', "img-src *; script-src 'self' 'wasm-unsafe-eval'"]
])('the policy "%s" allows WebAssembly', (policy, allowed) => {
  expect(addWasmEvalToCsp({ 'Content-Security-Policy': [policy], 'x-other': ['script-src'] })).toEqual({
    'Content-Security-Policy': [allowed],
    'x-other': ['script-src']
  });
});

test.each([
  ['app://velmora/rs/company/drive?driveNode=1', true],
  ['app://velmora/company/drive', true],
  ['app://velmora/company/driver', false],
  ['app://velmora/company/settings', false],
  ['app://other/company/drive', false],
  ['https://velmora/company/drive', false],
  ['about:blank', false]
])('%s opens a second window: %s', (address, isAllowed) => {
  expect(isDriveAddress(address)).toBe(isAllowed);
});

const microsoft = 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize?client_id=1';
test.each([
  [`${microsoft}&response_type=id_token&nonce=1`, true],
  // The consent to a connection comes back from the system's browser.
  [`${microsoft}&response_type=code&state=response_type%3Did_token`, false],
  ['https://accounts.google.com/gsi/select?client_id=1', true],
  ['https://accounts.google.com/o/oauth2/v2/auth?response_type=code', false],
  ['https://appleid.apple.com/auth/authorize?client_id=1', true],
  ['https://appleid.apple.com.stranger.example/auth/authorize?client_id=1', false],
  ['http://accounts.google.com/gsi/select', false]
])('%s signs the user in within the application: %s', (address, isAllowed) => {
  expect(isSignInAddress(address)).toBe(isAllowed);
});

test('only a window that signs somebody in leads to other pages', () => {
  const [page, provider] = ['app://velmora/login', 'https://login.microsoftonline.com/'];
  expect(mayLeadTo(page, provider)).toBe(false);
  expect(mayLeadTo(provider, 'https://sts.firma.example/')).toBe(true);
  expect(mayLeadTo(provider, 'http://sts.firma.example/')).toBe(false);
  expect(mayLeadTo(provider, 'app://velmora/login/microsoft#id_token=1')).toBe(true);
});

test('a start gives files, also one that is gone, and links, but no switches', () => {
  const byAddress = pathToFileURL('host/menu.ts').href;
  const given = [
    '--no-sandbox',
    'host/main.ts',
    byAddress,
    'gone.pdf',
    'word',
    'file://other/a',
    'velmora://open?a=1'
  ];
  expect(readStartArguments(given, process.cwd())).toEqual({
    paths: [`${process.cwd()}/host/main.ts`, `${process.cwd()}/host/menu.ts`, `${process.cwd()}/gone.pdf`],
    links: ['velmora://open?a=1']
  });
});
