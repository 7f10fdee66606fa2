import { getLocalTimeZone, today } from '@internationalized/date';
import { getIntlLocale, translate } from '#core/language.svelte.ts';
import { writeDay } from './written-date.ts';

/** Why a field can't take a day, in words that say how to mend it. Where it takes a time as well, `time` shows one. */
export function findDateFault(day: string | undefined, min?: string, max?: string, time = '') {
  const write = (date: string) => writeDay(date, getIntlLocale());
  if (!day) {
    const example = `${write(today(getLocalTimeZone()).toString())} ${time}`.trim();
    return translate('datePicker.invalidDate', { values: { example } });
  }
  if (min && day < min) return translate('datePicker.tooEarly', { values: { day: write(min) } });
  if (max && day > max) return translate('datePicker.tooLate', { values: { day: write(max) } });
}
