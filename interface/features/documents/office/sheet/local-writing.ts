import { getNumfmtLocaleTag, LocaleType, numfmt, type IWorkbookData } from '@univerjs/presets';
import { formatNumber } from '#core/format.ts';
import { getIntlLocale, getLanguage } from '#core/language.svelte.ts';

/** The library knows neither Serbian nor Slovenian. Under this name it gets the user's way to write, whichever that is. */
const locale = LocaleType.DE_DE;
const tag = getNumfmtLocaleTag(locale);
let described: string | undefined;

/** How numbers and days are written: for a workbook by `locale`, for single formats by `tag`. */
export function localWriting() {
  if (described !== getLanguage()) {
    described = getLanguage();
    const [group, decimal] = formatNumber(1000.5).replaceAll(/\d/g, '');
    const months = Array.from({ length: 12 }, (_, month) => new Date(2024, month, 1));
    const fromSunday = Array.from({ length: 7 }, (_, day) => new Date(2024, 8, 1 + day));
    const names = (dates: Date[], part: Intl.DateTimeFormatOptions) =>
      dates.map((date) => new Intl.DateTimeFormat(getIntlLocale(), part).format(date));
    numfmt.addLocale(
      {
        group,
        decimal,
        mmmm: names(months, { month: 'long' }),
        mmm: names(months, { month: 'short' }),
        dddd: names(fromSunday, { weekday: 'long' }),
        ddd: names(fromSunday, { weekday: 'short' })
      },
      tag
    );
  }
  return { locale, tag };
}

const stroke = /(?:\\.|"[^"]*"|\[[^\]]*\])|\//g;

/** In a format a stroke stands for the sign between day and month, whichever people here write. */
export const localDays = (pattern: string) =>
  getLanguage() !== 'en' && numfmt.isDateFormat(pattern)
    ? pattern.replace(stroke, (sign) => (sign === '/' ? '.' : sign))
    : pattern;

export const localStyles = (styles: IWorkbookData['styles']): IWorkbookData['styles'] =>
  Object.fromEntries(
    Object.entries(styles).map(([id, style]) => [
      id,
      style?.n ? { ...style, n: { ...style.n, pattern: localDays(style.n.pattern) } } : style
    ])
  );
