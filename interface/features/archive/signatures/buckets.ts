export const buckets = ['all', 'expired', 'critical', 'warning', 'valid'] as const;
export type SignatureExpiryBucket = (typeof buckets)[number];

export function bucketOf(daysLeft: number): Exclude<SignatureExpiryBucket, 'all'> {
  if (daysLeft <= 0) return 'expired';
  if (daysLeft <= 30) return 'critical';
  return daysLeft <= 90 ? 'warning' : 'valid';
}

/** What a link asks for, such as "30" days; "all" where it names no number. */
export function bucketOfPreset(days: string | number | null | undefined): SignatureExpiryBucket {
  const text = String(days ?? '').trim();
  const number = Number(text);
  return text && Number.isFinite(number) ? bucketOf(number) : 'all';
}

export type TimelineEntry = { key: string; month?: string; count: number };

/** What has lapsed, and the next twelve months, each with the number of files that lapse in it. */
export function timelineOf(
  signatures: { days_left: number; timestamp_valid_until: string }[],
  today: string
): TimelineEntry[] {
  const [year, month] = today.split('-').map(Number) as [number, number];
  const months = Array.from({ length: 12 }, (_, index) =>
    new Date(Date.UTC(year, month - 1 + index)).toISOString().slice(0, 7)
  );
  const lapsing = signatures.filter((signature) => signature.days_left > 0);
  return [
    { key: 'expired', count: signatures.length - lapsing.length },
    ...months.map((own) => ({
      key: own,
      month: own,
      count: lapsing.filter(({ timestamp_valid_until: until }) => until.startsWith(own)).length
    }))
  ];
}
