import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { navigateEvent, showDesktopNotice } from './desktop-notices.ts';
import { notification } from './notification.double.ts';

const close = vi.fn();
const DesktopNotice = Object.assign(
  vi.fn(function (this: object) {
    Object.assign(this, { close });
  }),
  { permission: 'granted' }
);
const stored = new Map<string, string>();
const onopen = vi.fn();
const entry = notification({ title: 'Nova faktura', subtitle: 'Sava', body: 'Sava', importance: 'low' });

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  stored.clear();
  vi.stubGlobal('location', new URL('https://velmora.example/'));
  vi.stubGlobal('Notification', DesktopNotice);
  vi.stubGlobal('localStorage', { getItem: (name: string) => stored.get(name) ?? null });
  vi.stubGlobal('window', Object.assign(new EventTarget(), { focus: vi.fn() }));
});
afterEach(() => void vi.useRealTimers());

test('says everything once, replaces the older notice of its group and goes by itself', () => {
  showDesktopNotice(entry, onopen);
  expect(DesktopNotice).toHaveBeenCalledWith('Nova faktura', {
    body: 'Sava',
    icon: '/velmora.png',
    silent: true,
    tag: `velmora-${entry.group_key}`
  });
  vi.advanceTimersByTime(8000);
  expect(close).toHaveBeenCalled();
});

test('a click opens the notification and its page', () => {
  const targets: unknown[] = [];
  window.addEventListener(navigateEvent, (event) => targets.push((event as CustomEvent).detail));
  showDesktopNotice({ ...entry, company_id: null, data: { path: '/onboarding' } }, onopen);
  (DesktopNotice.mock.instances[0] as unknown as Notification).onclick?.(new Event('click'));
  expect(onopen).toHaveBeenCalledOnce();
  expect(targets).toEqual([{ target: '/onboarding' }]);
});

test('stays silent about e-mail where the user wants none of it', () => {
  stored.set('email_notifications', 'false');
  showDesktopNotice(notification({ category: 'email' }), onopen);
  expect(DesktopNotice).not.toHaveBeenCalled();
  showDesktopNotice(entry, onopen);
  expect(DesktopNotice).toHaveBeenCalledOnce();
});
