/*
 * Checks how the state of a key is derived at a fixed moment, and how pasted text is split into
 * addresses.
 */
import { expect, test } from 'vitest';
import type { ApiKey } from '#contract/api-keys.ts';
import { readAddresses, stateOf } from './words.ts';

/**
 * Holds just the fields that stateOf reads, hence the cast.
 */
const key = { is_active: true, expires_at: null, principal_status: 'active' } as ApiKey;

// Several rows fix the precedence: an expired key under review is expired, and a revoked one stays
// revoked though its end has passed too.
test.each<[string, Partial<ApiKey>]>([
  ['active', {}],
  ['active', { expires_at: '2026-03-02T00:00:00Z' }],
  ['expired', { expires_at: '2026-03-01T00:00:00Z', principal_status: 'pending_review' }],
  ['pending', { principal_status: 'pending_review' }],
  ['revoked', { is_active: false, expires_at: '2026-01-01T00:00:00Z' }]
])('a key is %s with %j', (state, changes) => {
  expect(stateOf({ ...key, ...changes }, new Date('2026-03-01T12:00:00Z'))).toBe(state);
});

test.each([
  [' 203.0.113.18 ,, 10.1.0.0/16\n::1 ', ['203.0.113.18', '10.1.0.0/16', '::1']],
  ['  ', []]
])('the text "%s" holds the addresses %j', (text, addresses) => {
  expect(readAddresses(text)).toEqual(addresses);
});
