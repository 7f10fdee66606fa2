import { expect, test } from 'vitest';
import { isIncomingReceived } from './incoming-documents.ts';

test.each([
  [{ direction: ' in ', status: { type: 'Received' } }, undefined, true],
  [{ status: ' received' }, 'IN', true],
  [{ direction: 'IN', status: 'received' }, 'OUT', false],
  [{ direction: 'IN', status: 'Delivered' }, undefined, false],
  [{}, undefined, false]
])('%o, asked for as %s: %s', (document, direction, expected) => {
  expect(isIncomingReceived(document, direction)).toBe(expected);
});
