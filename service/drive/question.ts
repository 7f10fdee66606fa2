import { parseDate, startOfWeek } from '@internationalized/date';
import type { DocumentKind } from '#contract/drive-search.ts';
import { readAmount } from '#documents/reading/amounts.ts';
import { dayInFigures, readDay } from '#documents/reading/days.ts';
import { foldLetters } from '#domain/search-text.ts';
import { dayOf } from '../core/days.ts';
import { kindWords } from './facts.ts';
import { wordsOf } from './vocabulary.ts';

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

/** In all forms of the four languages; "majica" and "junior" are none. */
const months = [
  'januar\\w*|janner',
  'februar\\w*',
  'mart(?:a|u|om|ovsk\\w+)?|mar(?:ec|ca|cu|cem)|march|marz',
  'april\\w*',
  'maj(?:a|u|em|sk\\w+)?|may|mai',
  'jun(?:a|u|om|e|sk\\w+)?|junij?\\w?',
  'jul(?:a|u|om|y|sk\\w+)?|julij?\\w?',
  'a[vu]gust\\w*',
  'septemb\\w+',
  'o[kc]tob\\w+',
  'novemb\\w+',
  'de[cz]emb\\w+'
];
const anyMonth = months.map((forms) => `(${forms})`).join('|');
const monthPassage = new RegExp(`\\b(?:${anyMonth})\\b\\.?(?: (20\\d\\d)\\b)?`);
const date = String.raw`(?<![\d.,/-])(\d\d?)(?:\.|st|nd|rd|th)?`;
/** "15. januara", "od 1. do 15. januara 2026", "15th of January". */
const datePassage = new RegExp(
  String.raw`(?:${date} ?(?:do|to|bis|i|and|und|in|-|–) ?)?${date} ?(?:of )?\b(?:${anyMonth})\b\.?(?:,? (20\d\d)\b)?`,
  'g'
);
/** "31.1.", "od 1. 3. do 31. 3." The last point tells it from a number. */
const yearlessDate = /(?<![\d.,/-])(\d\d?)\. ?(\d\d?)\.(?! ?\d)/g;
const englishDate =
  /\b(january|february|march|april|may|june|july|august|september|october|november|december) (\d\d?(?:st|nd|rd|th)?)(?![.,]?\d)\b/g;

const idleWords = new Set(
  wordsOf(`sve svi svih pokazi nadji pronadji daj mi koje koji koja koliko kada gde je su smo sam za od do iz sa na u i ili po prema
    dokumenti dokument dokumente fajl fajlovi the all show find me which that are is for from to in on of and or with by
    documents files vse vsi prikazi poisci kateri zeige alle und von mit der die das am im meseca godine year month iznos
    iznosa iznosom vrednost vrednosti amount dobavljaca dobavljac kupca kupac firme vendor supplier customer vom broj br number nummer stevilka`)
);

const payment =
  /\b((ne)?plac(en|an)[aeiou]?[hm]?|plati(li?|la|o)|neizmiren\w*|(un)?paid|(un)?bezahlt\w*|offen\w*)\b/;
const late = /\b(kasn\w*|overdue|uberfallig\w*)\b/;
/** Which day is meant, without a word on whether it has come: that of paying, else the last one of a contract. */
const namedDay =
  /\b(?:(rok\w* (?:za )?(?:placanj|uplat|placil)\w*|(?:(?:rok|datum)\w* )?dospec\w*|due dates?|payment deadlines?|zahlungs(?:ziel|frist)\w*)|rok\w* (?:vazenj|trajanj|veljavnost)\w*|vaz[ei] do|valid until|gultig bis|velja(?:jo)? do)\b/;
/** The second group hasn't come yet. */
const due = /\b(?:(dospel\w*|due|zapadl\w*|fallig\w*)|(dospev\w*|zapade\w*))\b/;
/** Of contracts, policies and certificates. "Isti" is "the same". */
const end =
  /\b(?:(istek\w*|expired|abgelaufen\w*|potek(?:el|l\w*))|(istic\w*|expir(?:e|es|ing)|ablaufen\w*|(?:lauft|laufen) ab|potec\w*|poteka\w*))\b/;

/** Behind a word that may mean anything only what can't be a day or a number of pieces is an amount. */
const sum = (before: string) =>
  new RegExp(
    `\\b(${before}) (\\d{1,3}(?:[.,]\\d{3})+|\\d+(?= (?:hiljad|din|rsd|eur|evr|usd)))( hiljad\\w*)?`
  );

/** Takes a passage out of the question when it finds one. */
type Reader = (text: string, take: (passage: RegExp) => RegExpExecArray | undefined) => Condition[];

const write = (conditions: Condition[]) => conditions.map(writeCondition).join(' AND ');

/**
 * Rules that turn a question into conditions: what kind, from when, how much. What remains is looked for as words. "Invoices
 * from January due in February" names two times, and the one behind the deadline belongs to it.
 */
export function readQuestion(asked: string, now: string): Question {
  const text = foldLetters(asked);
  const [place] = [namedDay, due, end].map((words) => text.search(words)).filter((found) => found > 0);
  const [first, second] = [readPart(text.slice(0, place), now), readPart(text.slice(place), now)];
  if (!place || !first.isDated || !second.isDated) return readPart(text, now);
  const conditions = [...first.conditions, ...second.conditions];
  return {
    conditions,
    words: [...first.words, ...second.words].slice(0, 8),
    sort: first.sort || second.sort,
    filter: write(conditions),
    isAboutPayment: first.isAboutPayment || second.isAboutPayment
  };
}

function readPart(asked: string, now: string): Question & { isDated: boolean } {
  let rest = ` ${foldLetters(asked)} `;
  const take = (passage: RegExp) => {
    const found = passage.exec(rest) ?? undefined;
    if (found) rest = rest.replace(found[0], ' ');
    return found;
  };
  const today = parseDate(dayOf(now));
  const isAboutPayment = Boolean(take(payment)) || late.test(rest);
  const isLate = Boolean(take(late));
  const named = take(namedDay);
  const dueWord = take(due);
  const deadline = dueWord ?? take(end);
  /** Beside "due" a day or month is the one by which something is to be paid. */
  const field = named?.[1] || dueWord ? 'due_date' : named || deadline ? 'end_date' : 'doc_date';
  const between = (from: string, to: string): Condition[] => [
    { field, op: '>=', value: from },
    { field, op: '<=', value: to }
  ];
  const monthOf = (year: number, month: number) => {
    const first = parseDate(`${year}-${String(month).padStart(2, '0')}-01`);
    return between(first.toString(), first.add({ months: 1 }).subtract({ days: 1 }).toString());
  };

  /** Papers are from the past; what is due or ends may have its time before it, and half a year away is the nearest. */
  const yearOf = (month: number) => {
    const ahead = month - today.month;
    if (field === 'doc_date') return ahead > 0 ? today.year - 1 : today.year;
    return today.year + (ahead > 6 ? -1 : ahead < -5 ? 1 : 0);
  };

  const yearless = new Set<string>();
  /** Days in words or without a year, as the rule for whole ones in figures reads them. */
  const inFigures = (passage: string, month: number, dates: (string | undefined)[], givenYear?: string) => {
    const isAhead = month === today.month && Number(dates.at(-1)) > today.day;
    const year = Number(givenYear ?? yearOf(month) - (isAhead && field === 'doc_date' ? 1 : 0));
    const days = dates.flatMap((date) =>
      date ? [`${year}-${String(month).padStart(2, '0')}-${date.padStart(2, '0')}`] : []
    );
    if (!days.every((day) => readDay(day))) return passage;
    if (!givenYear) days.forEach((day) => yearless.add(day));
    return days.join(' - ');
  };
  rest = rest
    .replace(englishDate, '$2 $1')
    .replace(datePassage, (passage, first, last, ...found: (string | undefined)[]) =>
      inFigures(passage, found.findIndex((form) => form !== undefined) + 1, [first, last], found[12])
    )
    .replace(yearlessDate, (passage, date, month) => inFigures(passage, Number(month), [date]));

  const readers: Reader[] = [
    () => {
      const kind = kindWords.find(([, words]) => take(words));
      return kind ? [{ field: 'doc_type', op: 'in', value: alike[kind[0]] ?? [kind[0]] }] : [];
    },
    () => {
      const passage = new RegExp(
        `(?:\\b(od|posle|since|after|from|ab|seit|nach)|\\b(do|pre|until|by|before|bis|vor|pred))? ?(?:${dayInFigures})`
      );
      const [first, second] = [take(passage), take(passage)];
      const day = readDay(first?.[0] ?? '');
      if (!first || !day) return [];
      const other = readDay(second?.[0] ?? '');
      // "Od 1.1. do 31.12." is one year.
      if (other && other < day && first[1] && yearless.has(other))
        return between(day, parseDate(other).add({ years: 1 }).toString());
      const [from, to] = [day, other].sort();
      if (from) return between(from, to!);
      const op = first[1] ? '>=' : first[2] ? '<=' : '=';
      return [{ field, op, value: day }];
    },
    () => {
      const [last, next] = [today.subtract({ months: 1 }), today.add({ months: 1 })];
      if (take(/\b(danas|today|heute|danes)\b/)) return [{ field, op: '=', value: today.toString() }];
      if (take(/\b(juce|yesterday|gestern|vceraj)\b/))
        return [{ field, op: '=', value: today.subtract({ days: 1 }).toString() }];
      const span = take(
        /\b(?:(?:poslednj\w*|prethodn\w*|last|past|letzten|zadnj\w*)|(naredn\w*|sledec\w*|next|nachsten|naslednj\w*)) (\d{1,3}) (?:(dan\w*|days?|tage?n?|dni)|(nedelj\w*|weeks?|wochen?|tedn\w*)|mesec\w*|months?|monate?n?)\b/
      );
      if (span) {
        const [, next, count, days, weeks] = span;
        const length = { [days ? 'days' : weeks ? 'weeks' : 'months']: Number(count) };
        return next
          ? between(today.toString(), today.add(length).toString())
          : between(today.subtract(length).toString(), today.toString());
      }
      if (take(/\b(sutra|tomorrow|morgen|jutri)\b/))
        return [{ field, op: '=', value: today.add({ days: 1 }).toString() }];
      const week = take(
        /\b(?:(ov\w+ nedelj\w*|this week|ta teden|diese woche)|(?:(?:sledec|naredn|iduc)\w+ nedelj\w*|next week|naslednj\w+ teden|nachste woche))\b/
      );
      if (week) {
        const monday = startOfWeek(today, 'sr').add({ weeks: week[1] ? 0 : 1 });
        return between(monday.toString(), monday.add({ days: 6 }).toString());
      }
      if (take(/\b((?:sledec|naredn|iduc)\w+ mesec\w*|next month|naslednj\w+ mesec\w*|nachsten monat)\b/))
        return monthOf(next.year, next.month);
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
      const below = take(
        /\b(ispod|manj\w* (?:od|kot)|under|below|less than|weniger als) ([\d.,\s]*\d)( hiljad\w*)?/
      );
      const over =
        take(
          /\b(preko|vise od|vec\w+ od|iznad|over|above|more than|nad|vec kot|uber|mehr als) ([\d.,\s]*\d)( hiljad\w*)?/
        ) ?? take(sum('od|from|von|ab|izmedu|between|med|zwischen'));
      const under = below ?? take(sum('do|pod|to|unter|bis|i|in|and|und'));
      const amount = ([, , digits = '', thousands]: RegExpExecArray) =>
        (readAmount(digits.trim()) ?? 0) * (thousands?.includes('hiljad') ? 1000 : 1);
      return [
        ...(over ? [{ field: 'amount', op: '>=', value: amount(over) } as const] : []),
        ...(under ? [{ field: 'amount', op: '<=', value: amount(under) } as const] : [])
      ];
    },
    () => {
      const month = take(monthPassage);
      if (month) {
        const number = month.findIndex((form, place) => place > 0 && form !== undefined);
        return monthOf(Number(month[13] ?? yearOf(number)), number);
      }
      // "2026-118" is the number of a document.
      const year = take(/(?<![\d/.-])(20\d\d)(?![\d/-])/);
      return year ? between(`${year[1]}-01-01`, `${year[1]}-12-31`) : [];
    },
    () => {
      const currency = take(/\b(eur(?:o|os|a|i|ima)?|evr\w*|usd|dolar\w*|rsd|dinar\w*)\b/)?.[1];
      if (!currency) return [];
      const code = currency.startsWith('e') ? 'EUR' : /^(usd|dol)/.test(currency) ? 'USD' : 'RSD';
      return [{ field: 'currency', op: '=', value: code }];
    }
  ];
  const [kinds, ...others] = readers.map((reader) => reader(rest, take));
  const wishes = others.flat();
  const isDated = wishes.some((wish) => wish.field === field);
  const isUndated = isLate || (deadline && !isDated);
  const op = deadline?.[2] && !isLate ? '>=' : '<';
  const conditions: Condition[] = [
    ...kinds!,
    ...(isUndated ? [{ field: isLate ? 'due_date' : field, op, value: today.toString() } as const] : []),
    ...wishes
  ];
  const sort = take(/\b(najvec\w*|largest|highest|najvecj\w*|gro(?:ß|ss?)te\w*|hochste\w*)\b/)
    ? '-amount'
    : take(/\b(najmanj\w*|smallest|lowest)\b/)
      ? 'amount'
      : take(/\b(najstarij\w*|oldest|najstarejs\w*)\b/)
        ? 'doc_date'
        : take(/\b(poslednj\w*|najnovij\w*|latest|newest|zadnj\w*)\b/)
          ? '-doc_date'
          : '';
  // "Rok plaćanja 30 dana" asks for no day, but for these words.
  const unread = named && !conditions.some((condition) => condition.field === field) ? named[0] : '';
  const words = wordsOf(`${unread} ${rest}`).filter((word) => word.length > 1 && !idleWords.has(word));
  return {
    conditions,
    words: words.slice(0, 8),
    sort,
    filter: write(conditions),
    isAboutPayment,
    isDated
  };
}

const quoted = (value: string | number) => `'${String(value).replaceAll("'", '')}'`;
const writeCondition = ({ field, op, value }: Condition) =>
  Array.isArray(value)
    ? value.length === 1
      ? `${field} = ${quoted(value[0]!)}`
      : `${field} IN [${value.map(quoted).join(', ')}]`
    : `${field} ${op} ${quoted(value)}`;
