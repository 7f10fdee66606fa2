export const retentionKinds = ['PERMANENT', 'YEARS', 'UNTIL_ARCHIVE_HANDOVER', 'UNTIL_CONDITION'] as const;
export type RetentionType = (typeof retentionKinds)[number];

/** What people choose: a number of months, 0 for ever, or one of two words. */
export type RetentionChoice = `${number}` | 'UNTIL_ARCHIVE' | 'UNTIL_CONDITION';

export type RetentionRule = { kind: RetentionType; months: number; condition: string };

/** Only a period has months and only a condition has words, whatever was chosen before. */
export function retentionRule({ kind, months, condition }: RetentionRule): RetentionRule {
  return {
    kind,
    months: kind === 'YEARS' ? months : 0,
    condition: kind === 'UNTIL_CONDITION' ? condition : ''
  };
}

export function ruleOf(choice: RetentionChoice, condition = ''): RetentionRule {
  if (choice === 'UNTIL_ARCHIVE') return { kind: 'UNTIL_ARCHIVE_HANDOVER', months: 0, condition: '' };
  if (choice === 'UNTIL_CONDITION') return { kind: 'UNTIL_CONDITION', months: 0, condition };
  const months = Number(choice);
  return { kind: months > 0 ? 'YEARS' : 'PERMANENT', months, condition: '' };
}

/** A period of no months has been chosen by nobody yet. */
export function choiceOf({ kind, months }: Pick<RetentionRule, 'kind' | 'months'>): RetentionChoice | '' {
  if (kind === 'UNTIL_ARCHIVE_HANDOVER') return 'UNTIL_ARCHIVE';
  if (kind === 'UNTIL_CONDITION') return 'UNTIL_CONDITION';
  if (kind === 'PERMANENT') return '0';
  return months > 0 ? `${months}` : '';
}

/** Records that count in years get the next whole one, so that nothing is destroyed early. */
export const wholeYears = (months: number) => Math.ceil(months / 12);

/** The last day on which material must be kept. Its period runs from the end of the year in which it arose. */
export function retentionEnd(createdIn: number, months: number) {
  return new Date(Date.UTC(createdIn + 1, months, 0)).toISOString().slice(0, 10);
}
