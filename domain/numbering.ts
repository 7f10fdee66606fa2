import type { NumberingType } from './invoice-types.ts';

/** A part of a number that the system fills in, or a text of the company's own between such parts. */
export type NumberingTag = 'prefix' | 'number' | 'year' | 'month';
export type NumberingSegment = { id: NumberingTag } | { value: string };

export type NumberingSettings = {
  pattern: NumberingSegment[];
  /** Filled up with zeros to so many digits; 0 leaves the counter as it is. */
  digits: 0 | 2 | 3 | 4 | 5;
  /** Where counting begins. */
  first_number: number;
  restarts_yearly: boolean;
  /** Only where the company has put its own in place of the type's. */
  prefixes: Partial<Record<NumberingType, string>>;
};

export const defaultPrefixes: Record<NumberingType, string> = {
  '380': '',
  '386': 'A-',
  '381': 'KO-',
  '383': 'KZ-',
  p380: 'P-',
  f380: 'F-',
  fp380: 'FP-'
};

export const defaultNumbering: NumberingSettings = {
  pattern: [{ id: 'prefix' }, { id: 'year' }, { value: '-' }, { id: 'number' }],
  digits: 4,
  first_number: 1,
  restarts_yearly: true,
  prefixes: {}
};

export const hasCounter = ({ pattern }: Pick<NumberingSettings, 'pattern'>) =>
  pattern.some((segment) => 'id' in segment && segment.id === 'number');

/** The number that a document of this type, day and place in the count gets. */
export function composeNumber(
  settings: NumberingSettings,
  type: NumberingType,
  number: number,
  day: string
): string {
  return fill(settings, {
    prefix: prefixOf(settings, type),
    number: String(number).padStart(settings.digits, '0'),
    year: day.slice(0, 4),
    month: day.slice(5, 7)
  });
}

/**
 * Names the count that a document belongs to. Documents whose numbers would look alike share one,
 * whatever their types; a new year begins a new one only where the year can be seen in the number.
 */
export function numberingSeries(settings: NumberingSettings, type: NumberingType, day: string): string {
  return fill(settings, {
    prefix: prefixOf(settings, type),
    number: '#',
    year: settings.restarts_yearly ? day.slice(0, 4) : '*',
    month: '*'
  });
}

const prefixOf = ({ prefixes }: NumberingSettings, type: NumberingType) =>
  prefixes[type] || defaultPrefixes[type];

const fill = ({ pattern }: NumberingSettings, parts: Record<NumberingTag, string>) =>
  pattern.map((segment) => ('id' in segment ? parts[segment.id] : segment.value)).join('');
