import { retentionRule, type RetentionChoice, type RetentionType } from '#domain/retention.ts';
import { translate } from '#core/language.svelte.ts';

/** How long something is kept, in a few words: a condition stands for itself. */
export function retentionText(kind: RetentionType, months: number, condition: string) {
  const rule = retentionRule({ kind, months, condition });
  if (kind === 'UNTIL_ARCHIVE_HANDOVER') return translate('archive.retentionUntilArchive');
  if (kind === 'UNTIL_CONDITION') return rule.condition || translate('archive.retentionUntilCondition');
  // Nobody has chosen a period yet.
  if (kind === 'YEARS' && months === 0) return '';
  return periodText(rule.months);
}

export function periodText(months: number) {
  if (months === 0) return translate('archive.permanent');
  return months % 12 === 0
    ? translate('archive.shortYears', { values: { count: months / 12 } })
    : translate('archive.shortMonths', { values: { count: months } });
}

/** The ten that can be chosen for a type; another stored value stays beside them. */
export const typeChoices: RetentionChoice[] = [
  '0',
  ...([12, 24, 36, 60, 120, 240, 360].map(String) as RetentionChoice[]),
  'UNTIL_ARCHIVE',
  'UNTIL_CONDITION'
];

export function choiceText(choice: RetentionChoice) {
  if (choice === 'UNTIL_ARCHIVE') return translate('archive.retentionUntilArchive');
  if (choice === 'UNTIL_CONDITION') return translate('archive.retentionUntilCondition');
  return periodText(Number(choice));
}
