import { expect, test, vi } from 'vitest';
import { getWebSocketBase } from './config.ts';

vi.stubGlobal('__API_URL__', '/v1');
vi.stubGlobal('__WS_URL__', 'wss://velmora.example');

test.each([
  [
    'the configured address as it stands',
    'https://app.example/',
    { wsBase: 'wss://live.example/v1' },
    'wss://live.example/v1'
  ],
  [
    'a configured path on the page’s own host',
    'http://127.0.0.1:4810/',
    { wsBase: '/v1' },
    'ws://127.0.0.1:4810/v1'
  ],
  [
    'the place of the service',
    'app://velmora/',
    { apiBase: 'https://api.example/v1' },
    'wss://api.example/v1'
  ],
  ['the address built into an installed page', 'app://velmora/', {}, 'wss://velmora.example/v1']
])('the web socket has %s', (_where, page, config, address) => {
  vi.stubGlobal('location', new URL(page));
  vi.stubGlobal('window', { __VELMORA_CONFIG__: config });
  expect(getWebSocketBase()).toBe(address);
});
