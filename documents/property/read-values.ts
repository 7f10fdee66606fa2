import type { Paper, PaperWord } from './paper.ts';
import { plain } from '../invoices/sheet.ts';
import { currencyIn, readAmount } from '../reading/amounts.ts';
import { catalogue, personalPapers, type Kind } from './catalogue.ts';
import { findDates } from './dates.ts';
import type { Fact } from './facts.ts';
import { findSums, type Money } from './sums.ts';
import { mostUnproven, subjects } from './sureness.ts';
import { findTenant } from './tenant.ts';
import { findTerm } from './terms.ts';
import { coverageLabels, findNumber, findText, spacedText, type Behind } from './texts.ts';
import { kindOf, type PaperField, type PaperType } from './types.ts';
import { hasWord, wording } from './wording.ts';

export type PaperValue = {
  /** The field's. */
  key: string;
  value: string | number | boolean | Money;
  /** From 0 to 1. From 0.9 on it can count before somebody has looked at it; free text never is that sure. */
  confidence: number;
  /** From 1 on; 0 where the file has no pages. */
  page: number;
  /** A box for each line, from 0 to 1 of the page. */
  boxes: { x: number; y: number; width: number; height: number }[];
  /** The sentence that says it. */
  quote: string;
};

type Answer = { value: PaperValue['value']; words: PaperWord[]; trust: number };

/** The values that a paper of this type tells. */
export function readFields(paper: Paper, type: PaperType): PaperValue[] {
  const dates = type.fields.some(({ data_type }) => data_type === 'date') ? datesOf(paper, type) : [];
  const sums = type.fields.some(({ data_type }) => data_type === 'money') ? findSums(paper) : [];
  const answers = type.fields.flatMap((field) => {
    const answer = readField(paper, type, field, dates, sums);
    return answer ? [{ field, answer }] : [];
  });
  const term = findTerm(dates, type.catalogueKey === 'lease');
  for (const field of term ? type.fields : []) {
    const [subject] = field.subjects;
    if ((subject !== 'start' && subject !== 'end') || answers.some((one) => one.field === field)) continue;
    // What is reckoned is never sure: who counts otherwise is a day off.
    answers.push({ field, answer: { value: term![subject], words: term!.words, trust: 0.8 } });
  }
  const about = (subject: string) => answers.find(({ field }) => field.subjects[0] === subject)?.answer;
  const [start, end] = [about('start'), about('end')];
  // One of them must be something else, such as the end of the policy before.
  if (start && end && start.value >= end.value) {
    const later = dates.filter(({ value }) => value > start.value);
    const next = pick(later, ['end']);
    if (next) Object.assign(end, next);
    for (const one of [start, end]) one.trust = next ? Math.min(0.85, one.trust) : one.trust * 0.6;
  }
  return answers.map(({ field, answer }) => valueOf(paper, field.key, answer));
}

/** A lease tells until when a policy holds, a passport or the certificate of the building: that is their day, not its own. */
function datesOf(paper: Paper, type: PaperType): Fact<string>[] {
  const own = kindOf(type);
  const others = Object.values<Kind>(catalogue).flatMap((kind) => (own && kind !== own ? kind.names : []));
  if (type.catalogueKey !== 'energy') others.push(personalPapers);
  return findDates(paper).map((fact) => {
    if (others.some((names) => hasWord(names, fact.before))) return { ...fact, meaning: 'other', trust: 1 };
    // "Valid until" below the name of a tenant can speak of his passport.
    const text = `${fact.said.label} ${fact.said.before}`;
    const isVague = type.catalogueKey === 'lease' && validity.test(text) && !hasWord(subjects, text);
    return isVague ? { ...fact, trust: Math.min(mostUnproven, fact.trust) } : fact;
  });
}

const validity = /\b(?:vaz|vrijedi|valid|gultig|velja)/;

function readField(
  paper: Paper,
  type: PaperType,
  field: PaperField,
  dates: Fact<string>[],
  sums: Fact<Money>[]
): Answer | undefined {
  const { data_type, subjects, labels } = field;
  const byOwnLabel = () =>
    labels.length ? findText(paper, wording(labels.map(escape).join('\n'))) : undefined;
  if (data_type === 'date') return pick(dates, subjects) ?? dateBehind(byOwnLabel(), dates);
  if (data_type === 'money') return pick(sums, subjects);
  if (data_type === 'boolean') return read(alone(byOwnLabel()), choiceIn);
  if (data_type !== 'string')
    return read(alone(byOwnLabel()), (words) => numberIn(words, data_type === 'integer'));
  const asText = (found: Behind | undefined) =>
    read(found, (words) => spacedText(words).replace(/[,;]$|(?<=\p{Ll}{3})\.$/u, ''));
  // Whatever stands beside a label would do as a text.
  const loosely = (found: Behind | undefined) =>
    found && { ...found, trust: Math.min(0.85, found.trust * 0.88) };
  const kind = kindOf(type);
  if (subjects[0] === 'tenant') return asText(findTenant(paper));
  if (subjects[0] === 'number')
    return asText(findNumber(paper, labels, kind?.number, [type.ownNames, kind?.names]));
  if (subjects[0] === 'coverage') return asText(loosely(byOwnLabel() ?? findText(paper, coverageLabels)));
  return asText(loosely(byOwnLabel()));
}

const escape = (label: string) => label.replace(/[^a-z\d ]/g, '.');

function read(found: Behind | undefined, value: (words: PaperWord[]) => Answer['value'] | undefined) {
  const answer = found && value(found.words);
  return answer === undefined || answer === ''
    ? undefined
    : { value: answer, words: found!.words, trust: found!.trust };
}

/** What a field of one's own asks for is as sure as its label, unless more is said behind it than the value. */
function dateBehind(found: Behind | undefined, dates: Fact<string>[]): Answer | undefined {
  const isThere = ({ x, y, page }: PaperWord) =>
    found!.words.some((word) => word.x === x && word.y === y && word.page === page);
  const date = found && dates.find(({ words }) => words.every(isThere));
  if (!date) return;
  const isAll = found.words.every(
    ({ text }) =>
      /^\W*(?:\d|godine|god|g\.|$)/.test(plain(text)) || date.words.some((word) => word.text === text)
  );
  const isClear = isAll && !date.words.some(({ text }) => text.includes('/'));
  return {
    value: date.value,
    words: date.words,
    trust: isClear ? found.trust : Math.min(mostUnproven, found.trust)
  };
}

/** "24 (predlog)" and "da, uz saglasnost" say more than a number and a yes. */
const alone = (found: Behind | undefined) => {
  const isAlone = found?.words
    .slice(1)
    .every(({ text }) => currencyIn(text) || /^\W*(?:m2|m²|kom\w*|kwh?)?\W*$/i.test(text));
  return found && { ...found, trust: isAlone ? found.trust : Math.min(mostUnproven, found.trust) };
};

const choiceIn = ([word]: PaperWord[]) => {
  const key = plain(word!.text).replace(/\W/g, '');
  return /^(da|ja|yes|x|true)$/.test(key) ? true : /^(ne|nein|no|false|nema)$/.test(key) ? false : undefined;
};
function numberIn([word]: PaperWord[], isWhole: boolean) {
  const value = readAmount(word!.text.replace(/[^\d.,-]/g, '').replace(/[.,]$/, ''));
  return value !== undefined && (!isWhole || Number.isInteger(value)) ? value : undefined;
}

const perArea = /^[^a-z\d]*(?:po|per|pro|na|\/|je)? ?(?:m2|m²|qm|sqm|sq|square|kvadrat|kvm)/;

/** The surest date or sum of what a field is about; the next subjects stand in for the first. */
function pick<Value extends string | Money>(facts: Fact<Value>[], subjects: string[]): Answer | undefined {
  const found = facts.flatMap((fact) => {
    const rank = fact.meaning ? subjects.indexOf(fact.meaning) : -1;
    if (rank < 0 || perArea.test(fact.after)) return [];
    return [{ ...fact, trust: fact.trust - rank * 0.08 }];
  });
  const [best, ...others] = found.sort((one, other) => other.trust - one.trust);
  if (!best) return bareDate(facts, subjects);
  const isSame = (one: Fact<Value>) => JSON.stringify(one.value) === JSON.stringify(best.value);
  const rival = others.find((one) => !isSame(one));
  const doubt = rival && rival.trust > best.trust - 0.12 ? 0.25 : 0;
  const trust = Math.min(best.trust - doubt, rival?.meaning === best.meaning ? mostUnproven : 1);
  return { value: best.value, words: best.words, trust };
}

/** Permits often bear their date on top, without a word. */
function bareDate<Value extends string | Money>(
  facts: Fact<Value>[],
  subjects: string[]
): Answer | undefined {
  if (!subjects.includes('issued')) return;
  const bare = facts.find(({ meaning, isAlone }) => !meaning && isAlone);
  return bare && { value: bare.value, words: bare.words, trust: 0.8 };
}

const longestQuote = 40;
/** "2026. Osiguranik" begins a sentence, "15.06.2025. do" and "br. 12" don't. */
const endsBefore = (next: PaperWord | undefined, word: PaperWord | undefined) =>
  !word || !next || (/[.!?]$/.test(word.text) && /^\p{Lu}/u.test(next.text));

/** By itself a date doesn't say what begins or ends then. */
function quoteOf({ passages }: Paper, words: PaperWord[]) {
  const around = passages.find((passage) => passage.words.includes(words[0]!))?.words ?? words;
  let from = around.indexOf(words[0]!);
  let to = Math.max(from, around.lastIndexOf(words.at(-1)!));
  while (to - from < longestQuote && !endsBefore(around[from], around[from - 1])) from -= 1;
  while (to - from < longestQuote && !endsBefore(around[to + 1], around[to])) to += 1;
  return spacedText(around.slice(from, to + 1));
}

function valueOf(paper: Paper, key: string, { value, words, trust }: Answer): PaperValue {
  const { sizes } = paper;
  const page = words[0]!.page;
  const size = sizes.get(page);
  const boxes: PaperValue['boxes'] = [];
  let last: PaperWord | undefined;
  for (const word of size ? words.filter((one) => one.page === page) : []) {
    const [x, y] = [share(word.x, size!.width), share(word.y, size!.height)];
    const box = {
      x,
      y,
      width: Math.min(1 - x, word.w / size!.width),
      height: Math.min(1 - y, word.h / size!.height)
    };
    const line = boxes.at(-1);
    if (line && last && Math.abs(last.y - word.y) < word.h * 0.6 && word.x > last.x) {
      line.width = x + box.width - line.x;
      line.height = Math.max(line.height, y + box.height - line.y);
    } else boxes.push(box);
    last = word;
  }
  // What was recognised in a picture is as sure as its letters.
  const clear = Math.min(...words.map(({ sure = 1 }) => sure));
  const confidence = Math.max(0.05, Math.min(0.97, trust * (clear < 0.6 ? 0.85 : 1)));
  return {
    key,
    value,
    confidence: Math.round(confidence * 100) / 100,
    page,
    boxes,
    quote: quoteOf(paper, words)
  };
}

const share = (part: number, whole: number) => Math.min(1, Math.max(0, part / whole));
