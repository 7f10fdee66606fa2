import { parseDate } from '@internationalized/date';
import type { DocumentKind } from '#contract/drive-search.ts';
import { foldLetters } from '#domain/search-text.ts';
import { dayOf } from '../core/days.ts';
import { kindWords, readAmount } from './facts.ts';
import { wordsOf } from './words.ts';

export type Condition = {
  field: string;
  op: 'in' | '=' | '>=' | '<=' | '<' | '>';
  value: string | number | string[];
};
export type Question = {
  conditions: Condition[];
  words: string[];
  sort: string;
  filter: string;
  /** Asked for what is paid, or isn't: no document says so of itself. */
  isAboutPayment: boolean;
};

/** Somebody who asks for invoices means those that he got, too. */
const alike: Partial<Record<DocumentKind, DocumentKind[]>> = { invoice: ['invoice', 'bill'] };

const months = 'januar februar mart april maj jun jul avgust septembar oktobar novembar decembar'.split(' ');
const monthStems = months.map((month) => month.replace(/(ar|bar)$/, ''));
const englishMonths =
  'january february march april may june july august september october november december'.split(' ');

const idleWords = new Set(
  wordsOf(`sve svi svih pokazi nadji pronadji daj mi koje koji koja koliko gde je su za od do iz sa na u i ili po prema
    dokumenti dokument dokumente fajl fajlovi the all show find me which that are is for from to in on of and or with by
    documents files vse vsi prikazi poisci kateri zeige alle und von mit der die das meseca godine year month iznos
    iznosa iznosom vrednost vrednosti amount`)
);

const payment = /\b((ne)?plac(en|an)[aeiou]?[hm]?|(un)?paid|(un)?bezahlt\w*)\b/;
const late = /\b(kasn\w*|overdue|uberfallig\w*)\b/;

/** Takes a passage out of the question when it finds one. */
type Reader = (text: string, take: (passage: RegExp) => RegExpExecArray | undefined) => Condition[];

/** Rules that turn a question into conditions: what kind, from when, how much. What remains is looked for as words. */
export function readQuestion(asked: string, now: string): Question {
  let rest = ` ${foldLetters(asked)} `;
  const take = (passage: RegExp) => {
    const found = passage.exec(rest) ?? undefined;
    if (found) rest = rest.replace(found[0], ' ');
    return found;
  };
  const today = parseDate(dayOf(now));
  const between = (from: string, to: string): Condition[] => [
    { field: 'doc_date', op: '>=', value: from },
    { field: 'doc_date', op: '<=', value: to }
  ];
  const monthOf = (year: number, month: number) => {
    const first = parseDate(`${year}-${String(month).padStart(2, '0')}-01`);
    return between(first.toString(), first.add({ months: 1 }).subtract({ days: 1 }).toString());
  };

  const isAboutPayment = Boolean(take(payment)) || late.test(rest);
  const readers: Reader[] = [
    () => {
      const kind = kindWords.find(([, words]) => take(words));
      return kind ? [{ field: 'doc_type', op: 'in', value: alike[kind[0]] ?? [kind[0]] }] : [];
    },
    () => {
      if (take(late) ?? take(/\b(dospel\w*|due\b|zapadl\w*|fallig\w*)/))
        return [{ field: 'due_date', op: '<', value: today.toString() }];
      return [];
    },
    () => {
      const last = today.subtract({ months: 1 });
      if (take(/\b(ov\w+ mesec\w*|this month|ta mesec|diesen monat)\b/))
        return monthOf(today.year, today.month);
      if (take(/\b(prosl\w+ mesec\w*|last month|prejsnj\w+ mesec\w*|letzten monat)\b/))
        return monthOf(last.year, last.month);
      if (take(/\b(ov\w+ godin\w*|this year|letos\w*|dieses jahr)\b/))
        return between(`${today.year}-01-01`, `${today.year}-12-31`);
      if (take(/\b(prosl\w+ godin\w*|last year|lani|letztes jahr)\b/))
        return between(`${today.year - 1}-01-01`, `${today.year - 1}-12-31`);
      return [];
    },
    () => {
      const over = take(
        /\b(preko|vise od|vec\w+ od|iznad|over|above|more than|nad|vec kot|uber|mehr als) ([\d.,\s]*\d)( hiljad\w*)?/
      );
      const under = take(
        /\b(ispod|manje od|manj\w+ od|do|under|below|less than|pod|manj kot|unter) (\d[\d.,]{3,}|\d+)( hiljad\w*| (?:din|eur|rsd))/
      );
      const amount = ([, , digits = '', thousands]: RegExpExecArray) =>
        readAmount(digits.trim()) * (thousands?.includes('hiljad') ? 1000 : 1);
      return [
        ...(over ? [{ field: 'amount', op: '>=', value: amount(over) } as const] : []),
        ...(under ? [{ field: 'amount', op: '<=', value: amount(under) } as const] : [])
      ];
    },
    () => {
      const named = [...monthStems, ...englishMonths];
      const month = take(new RegExp(`\\b(${named.join('|')})\\w*(?: (\\d{4}))?\\b`));
      if (month?.[1]) {
        const number = (named.indexOf(month[1]) % 12) + 1;
        return monthOf(Number(month[2] ?? (number > today.month ? today.year - 1 : today.year)), number);
      }
      const year = take(/\b(20\d\d)\b/);
      return year ? between(`${year[1]}-01-01`, `${year[1]}-12-31`) : [];
    },
    () => {
      const currency = take(/\b(eur|evr\w*|usd|dolar\w*|rsd|dinar\w*)\b/)?.[1];
      if (!currency) return [];
      const code = currency.startsWith('e') ? 'EUR' : /^(usd|dol)/.test(currency) ? 'USD' : 'RSD';
      return [{ field: 'currency', op: '=', value: code }];
    }
  ];
  const conditions = readers.flatMap((reader) => reader(rest, take));
  const sort = take(/\b(najvec\w*|largest|highest|najvecj\w*|gro(?:ß|ss?)te\w*|hochste\w*)\b/)
    ? '-amount'
    : take(/\b(najmanj\w*|smallest|lowest)\b/)
      ? 'amount'
      : take(/\b(najstarij\w*|oldest|najstarejs\w*)\b/)
        ? 'doc_date'
        : take(/\b(poslednj\w*|najnovij\w*|latest|newest|zadnj\w*)\b/)
          ? '-doc_date'
          : '';
  const words = wordsOf(rest).filter((word) => word.length > 1 && !idleWords.has(word));
  return {
    conditions,
    words: words.slice(0, 8),
    sort,
    filter: conditions.map(writeCondition).join(' AND '),
    isAboutPayment
  };
}

const quoted = (value: string | number) => `'${String(value).replaceAll("'", '')}'`;
const writeCondition = ({ field, op, value }: Condition) =>
  Array.isArray(value)
    ? value.length === 1
      ? `${field} = ${quoted(value[0]!)}`
      : `${field} IN [${value.map(quoted).join(', ')}]`
    : `${field} ${op} ${quoted(value)}`;
