import { getNumfmtLocaleTag, LocaleType, numfmt, type IWorkbookData } from '@univerjs/presets';
import { formatNumber } from '#core/format.ts';
import { getIntlLocale, getLanguage } from '#core/language.svelte.ts';

/** The library knows neither Serbian nor Slovenian. Under this name it gets the user's way to write, whichever that is. */
const locale = LocaleType.DE_DE;
const tag = getNumfmtLocaleTag(locale);
let described: string | undefined;

export function numberSigns() {
  const [group = '', decimal = '.'] = formatNumber(1000.5).replaceAll(/\d/g, '');
  return { group, decimal };
}

/** How numbers and days are written: for a workbook by `locale`, for single formats by `tag`. */
export function localWriting() {
  if (described !== getLanguage()) {
    described = getLanguage();
    const months = Array.from({ length: 12 }, (_, month) => new Date(2024, month, 1));
    const fromSunday = Array.from({ length: 7 }, (_, day) => new Date(2024, 8, 1 + day));
    const names = (dates: Date[], part: Intl.DateTimeFormatOptions) =>
      dates.map((date) => new Intl.DateTimeFormat(getIntlLocale(), part).format(date));
    numfmt.addLocale(
      {
        ...numberSigns(),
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

const stroke = /\\.|"[^"]*"|\[[^\]]*\]|AM\/PM|A\/P|\//gi;

/** In a format a stroke stands for the sign between day and month, whichever people here write. */
export const localDays = (pattern: string) =>
  getLanguage() !== 'en' && numfmt.isDateFormat(pattern)
    ? pattern.replace(stroke, (sign) => (sign === '/' ? '.' : sign))
    : pattern;

/** "[$€-2]" names a currency and a country: elsewhere, too, people write the amount in their own way. */
const country = /(\[\$[^\]-]+)-[0-9A-F]+(?=\])|\[\$-[0-9A-F]+\]/gi;

/** The library writes Serbian months in English or in Cyrillic letters. */
const serbian = /\[\$-(?:0?81A|241A)\]/gi;

function localPattern(pattern: string) {
  if (!numfmt.isDateFormat(pattern)) return pattern.replace(country, '$1');
  return localDays(getLanguage() === 'sr' ? pattern.replace(serbian, '') : pattern);
}

/** The formats of a workbook as they are shown here, each with the one that the file has. */
export function localFormats({ styles }: Pick<IWorkbookData, 'styles'>) {
  const patterns = Object.values(styles).flatMap((style) => style?.n?.pattern ?? []);
  return new Map([
    ...patterns.map((pattern) => [localPattern(pattern), pattern] as const),
    ...patterns
      .filter((pattern) => localPattern(pattern) === pattern)
      .map((pattern) => [pattern, pattern] as const)
  ]);
}

const withPatterns = (styles: IWorkbookData['styles'], change: (pattern: string) => string) =>
  Object.fromEntries(
    Object.entries(styles).map(([id, style]) => [
      id,
      style?.n ? { ...style, n: { ...style.n, pattern: change(style.n.pattern) } } : style
    ])
  );

export const localStyles = (styles: IWorkbookData['styles']): IWorkbookData['styles'] =>
  withPatterns(styles, localPattern);

/** As the file is written: who makes a day bold doesn't change how others see it. */
export const stylesInFile = (
  styles: IWorkbookData['styles'],
  formats: ReturnType<typeof localFormats>
): IWorkbookData['styles'] => withPatterns(styles, (pattern) => formats.get(pattern) ?? pattern);
