import { expect, test, vi } from 'vitest';
import type { CompanyAccess } from '#contract/user.ts';
import { decideEntry } from './entry-target.ts';

vi.stubGlobal('location', new URL('http://velmora.example/'));

const one = { company_id: '1' } as CompanyAccess;
const two = { company_id: '2' } as CompanyAccess;
const drive = '/company/drive';

test.each([
  ['enters the only company', [one], '', { kind: 'company', access: one }],
  ['shows the list to who asks for it', [one], 'manual=true', { kind: 'list' }],
  ['starts the first steps without a company', [], '', { kind: 'page', path: '/onboarding' }],
  [
    'follows a notification',
    [one, two],
    `notificationCompanyId=2&notificationTarget=${drive}`,
    { kind: 'company', access: two, path: drive }
  ],
  [
    'shows the notifications when the target is no company page',
    [one],
    'notificationCompanyId=1&notificationTarget=/settings',
    { kind: 'page', path: '/notifications' }
  ],
  [
    'prefers a notification to the first steps',
    [one, two],
    `notificationTarget=${drive}&onboardingCompanyId=1`,
    { kind: 'page', path: '/notifications' }
  ],
  [
    'follows the first steps',
    [one, two],
    `onboardingCompanyId=2&onboardingTarget=${drive}`,
    { kind: 'company', access: two, path: drive }
  ],
  [
    "doesn't follow them to another site",
    [one, two],
    'onboardingCompanyId=2&onboardingTarget=https://elsewhere.example/company/',
    { kind: 'list' }
  ]
])('%s', (_promise, accesses, query, expected) => {
  expect(decideEntry(accesses, new URLSearchParams(query))).toMatchObject(expected);
});

test('whose only company is disabled isn’t asked to make one', () => {
  expect(decideEntry([], new URLSearchParams(), true)).toEqual({ kind: 'list' });
});
