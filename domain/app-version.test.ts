import { expect, test } from 'vitest';
import {
  compareVersions,
  isPolicyApplicable,
  isUpdateRequired,
  normalizeVersionPolicy
} from './app-version.ts';

const whole = {
  platform: 'windows',
  application: 'desktop',
  minimum_version: '1.4.0',
  latest_version: '1.6.2',
  revision: 3
};
const mobile = {
  ...whole,
  platform: 'android',
  application: 'mobile',
  minimum_version: '1.4',
  minimum_build: 10,
  latest_build: 12
};

test('reads the innermost record', () => {
  expect(normalizeVersionPolicy({ data: { policy: whole } })).toMatchObject(whole);
  expect(normalizeVersionPolicy({ ...whole, detail: 'text' })).toMatchObject(whole);
  expect(normalizeVersionPolicy({ detail: { status: 'required' } }).update_required).toBe(true);
  expect(normalizeVersionPolicy('nonsense')).toMatchObject({ platform: '', revision: null });
});

test.each<[string, Record<string, unknown>, boolean]>([
  ['a whole policy', whole, true],
  ['one for another platform', { ...whole, platform: 'macos' }, false],
  ['one without a revision', { ...whole, revision: 1.5 }, false],
  ['a negative revision', { ...whole, revision: -1 }, false],
  ['one for the mobile application', { ...whole, application: 'mobile' }, false],
  ['a minimum above the latest', { ...whole, minimum_version: '1.7.0' }, false],
  ['an incomplete version', { ...whole, latest_version: '1.6' }, false],
  ['enforcement without a place to update', { ...whole, enforcement_enabled: true }, false],
  ['an unsafe address', { ...whole, store_url: 'javascript:alert(1)' }, false],
  ['a mobile policy', mobile, true],
  ['a mobile policy without builds', { ...mobile, minimum_build: null }, false],
  ['a mobile minimum build above the latest', { ...mobile, minimum_build: 13 }, false]
])('%s', (_case, payload, applies) => {
  const client = {
    platform: 'platform' in payload && payload.platform === 'android' ? 'android' : 'windows'
  };
  expect(isPolicyApplicable(normalizeVersionPolicy(payload), client)).toBe(applies);
});

test.each([
  ['1.3.9', { enforcement_enabled: true }, true],
  ['1.4.0-beta.1', { enforcement_enabled: true }, true],
  ['1.4.0', { enforcement_enabled: true }, false],
  ['1.3.9', {}, false],
  ['1.6.2', { status: 'required' }, true]
])('version %s under %o', (version, rule, required) => {
  const policy = normalizeVersionPolicy({ ...whole, store_url: 'https://example.org/get', ...rule });
  expect(isUpdateRequired(policy, { platform: 'windows', version })).toBe(required);
});

test('ranks versions as Semantic Versioning does', () => {
  const ascending = [
    '0.9.9',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.10',
    '1.0.0-rc.1',
    '1.0.0',
    '1.2.0',
    '1.10.0'
  ];
  const shuffled = ascending.toSorted((a, b) => a.length - b.length);
  expect(shuffled.sort(compareVersions)).toEqual(ascending);
  expect(compareVersions('1.0.0+one', '1.0.0+two')).toBe(0);
});
