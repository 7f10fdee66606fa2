import { expect, test } from 'vitest';
import { calendarExternalLink, webAddress } from './links.ts';

test.each([
  ['https://calendar.google.com/event?eid=1', 'calendar', true],
  ['https://www.google.com/calendar/event?eid=1', 'calendar', true],
  ['https://GOOGLE.com/calendar/event', 'calendar', true],
  ['https://www.google.com/event', 'calendar', false],
  ['http://calendar.google.com/event', 'calendar', false],
  ['https://notgoogle.com/calendar/event', 'calendar', false],
  ['https://google.com.example/calendar/event', 'calendar', false],
  ['https://meet.google.com/abc', 'meet', true],
  ['https://calendar.google.com/event', 'meet', false],
  ['calendar.google.com', 'calendar', false],
  ['', 'calendar', false]
] as const)('%s is admitted as %s: %s', (link, kind, isAdmitted) => {
  expect(calendarExternalLink(link, kind)).toBe(isAdmitted ? new URL(link).href : '');
});

test.each([
  ['https://primer.rs/a', 'https://primer.rs/a'],
  ['http://primer.rs', 'http://primer.rs/'],
  ['javascript:alert(1)', ''],
  ['JaVaScRiPt://primer.rs/%0aalert(1)', ''],
  ['data:text/html,x', ''],
  ['sala 2', '']
])('the typed link %s leads to "%s"', (text, address) => {
  expect(webAddress(text)).toBe(address);
});
