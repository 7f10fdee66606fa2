import { expect, test } from 'vitest';
import type { PdfSignatureDetails } from '#contract/signer.ts';
import { provableUntil } from './provable.ts';

const signed = (SignedDate: string, ValidTo: string, HasTimestamp = false) => ({
  SignerName: 'Milica Šarić',
  SignedDate,
  HasTimestamp,
  Certificate: { CN: 'Milica Šarić', SerialNumber: 'A1', ValidTo }
});
const stamped = (Time: string, TSAValidTo: string, Status = 'TOTAL-PASSED') => ({ Time, TSAValidTo, Status });

test.each([
  [
    'the certificate that ends first',
    [signed('2025-01-01', '2027-01-01'), signed('2025-02-01', '2026-01-01')],
    [],
    '2026-01-01',
    true
  ],
  [
    'the last time-stamp, whatever ended before',
    [signed('2025-01-01', '2026-01-01')],
    [stamped('2025-02-01', '2028-01-01'), stamped('2025-03-01', '2031-01-01')],
    '2031-01-01',
    false
  ],
  [
    'who has signed after the time-stamp',
    [signed('2025-01-01', '2026-01-01'), signed('2025-04-01', '2027-01-01')],
    [stamped('2025-03-01', '2031-01-01')],
    '2027-01-01',
    true
  ],
  [
    'a stamped signature, which proves those before it',
    [signed('2025-01-01', '2026-01-01'), signed('2025-04-01', '2029-01-01', true)],
    [],
    '2029-01-01',
    true
  ],
  [
    'the certificate, where the time-stamp is broken',
    [signed('2025-01-01', '2026-01-01')],
    [stamped('2025-03-01', '2031-01-01', 'TOTAL-FAILED')],
    '2026-01-01',
    true
  ],
  [
    'the certificate, where the time-stamp came after its end',
    [signed('2025-01-01', '2026-01-01')],
    [stamped('2026-02-01', '2031-01-01'), stamped('2026-03-01', '2032-01-01')],
    '2026-01-01',
    true,
    true
  ],
  [
    'a time-stamp that came while the signature’s own one still proved it',
    [signed('2025-01-01', '2026-01-01', true)],
    [stamped('2026-02-01', '2031-01-01')],
    '2031-01-01',
    false
  ],
  [
    'who has signed anew after all had ended',
    [signed('2025-01-01', '2026-01-01'), signed('2026-04-01', '2029-01-01', true)],
    [stamped('2026-02-01', '2031-01-01')],
    '2029-01-01',
    true
  ]
])('what counts is %s', (_case, Signatures, Timestamps, until, isPlaceholder, isLate = false) => {
  expect(provableUntil({ Signatures, Timestamps } as unknown as PdfSignatureDetails)).toMatchObject({
    timestamp_valid_until: until,
    timestamp_is_placeholder: isPlaceholder,
    is_stamped_late: isLate
  });
});

test('a file that nobody has signed needs no proof', () => {
  expect(provableUntil({})).toBeUndefined();
});
