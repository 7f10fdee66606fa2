import { expect, test } from 'vitest';
import { routeTemplate, scrubProperties } from './scrubbing.ts';

test.each([
  ['/rs/company/47110/2025/abcdefghijklmnopqrstuvwxyz?q=secret', '/rs/company/:id/:year/:token'],
  ['/drive/1b4e28ba-2fa1-11d2-883f-0016d3cca427/files/', '/drive/:uuid/files'],
  ['/Invite/short?x=1', '/invite/:token'],
  ['/evidence/01a2d035-a9bc-747f-974a-bb212f1cb191.kTwRUG0LUpj8', '/evidence/:token'],
  ['/12/34', '/:id/:id'],
  ['/', '/'],
  ['?only=query', '/']
])('%s becomes %s', (path, template) => {
  expect(routeTemplate(path)).toBe(template);
});

test('a comment keeps neither people nor secrets', () => {
  const feedback_comment = `Zovite +381 (64) 123-45-67 ili ana.p@firma.rs, ključ ${'aB3_'.repeat(8)} `;
  expect(scrubProperties({ feedback_comment })).toEqual({
    feedback_comment: 'Zovite [telefon] ili [email] ključ [osetljiv podatak]'
  });
});

test('other values stay short', () => {
  const properties = { endpoint: '/company/12/data', count: 3, ok: true, none: null, title: 'x'.repeat(200) };
  expect(scrubProperties(properties)).toEqual({
    endpoint: '/company/:id/data',
    count: 3,
    ok: true,
    none: null,
    title: 'x'.repeat(120)
  });
});
