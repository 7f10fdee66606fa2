/*
 * Tests the delayed number check with fake timers and a replaced HTTP client, then the naming of
 * stored acts and the end date of a certificate.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SigningCertificate } from '#contract/signer.ts';

/**
 * Vitest moves vi.mock above the imports, so the function its factory uses has to be hoisted as
 * well.
 */
const { call } = vi.hoisted(() => ({ call: vi.fn<() => Promise<unknown>>() }));
vi.mock('#core/http.ts', () => ({ apiClient: { call } }));
// Empty objects will do, as no test here loads the company or signs.
vi.mock('#core/core-api.ts', () => ({ coreApi: {} }));
vi.mock('#features/documents/index.ts', () => ({}));

import { toActDocument } from './act-document.ts';
import { expiryDateOf, InternalActs } from './store.svelte.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  // Also drops the recorded calls, which the tests count.
  call.mockReset();
});

function type(acts: InternalActs, number: string) {
  acts.form.actNumber = number;
  acts.checkNumber();
}

test('a number is asked for once the typing pauses, and only the last answer counts', async () => {
  const acts = new InternalActs();
  // Keeps the resolve function, so that the first question can be answered after the number has
  // changed.
  let answerFirst = (_answer: unknown) => {};
  call.mockReturnValueOnce(new Promise((resolve) => (answerFirst = resolve)));
  for (const number of ['3', '3/', ' 3/2026 ']) type(acts, number);
  // One millisecond short of the pause of 400.
  await vi.advanceTimersByTimeAsync(399);
  expect(call).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(call).toHaveBeenCalledExactlyOnceWith(
    expect.anything(),
    expect.objectContaining({ body: expect.objectContaining({ act_number: '3/2026' }) as unknown })
  );

  // Typed before the first answer arrives, which makes that answer outdated.
  type(acts, '4/2026');
  answerFirst({ exists: true });
  // Advancing by nothing lets the waiting promises run.
  await vi.advanceTimersByTimeAsync(0);
  // The late "exists" is ignored, and the check for the new number is still in its pause.
  expect(acts).toMatchObject({ numberFault: undefined, isCheckingNumber: true });
  call.mockResolvedValueOnce({ exists: true });
  await vi.advanceTimersByTimeAsync(400);
  expect(acts).toMatchObject({ numberFault: 'internalAct.actNumberExists', isCheckingNumber: false });

  type(acts, ' ');
  await vi.advanceTimersByTimeAsync(400);
  expect(acts).toMatchObject({ numberFault: undefined, isCheckingNumber: false });
  // The blank number was not asked for.
  expect(call).toHaveBeenCalledTimes(2);
});

test('a stored act opens under a name that ends in ".pdf"', () => {
  const nameOf = (name: string) => toActDocument({ id: '5', name }).name;
  expect([nameOf('Odluka '), nameOf('akt.PDF'), nameOf('')]).toEqual([
    'Odluka.pdf',
    'akt.PDF',
    'internalAct.title.pdf'
  ]);
  // The slash in the id is encoded, so it can't split the path.
  expect(toActDocument({ id: 'a/b' }).preview_content_path).toBe('/company/interni-akt/a%2Fb/pdf');
});

test('the act names the day on which its certificate ends', () => {
  expect(expiryDateOf({ ValidTo: '2027-03-01T10:00:00+01:00' })).toBe('2027-03-01');
  expect(expiryDateOf({} as SigningCertificate)).toBe('');
});
