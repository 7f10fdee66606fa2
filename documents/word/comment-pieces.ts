import type { Versions } from './versions.ts';

/** Paragraphs, their formats, and the signs of comments. A run with nothing but the sign of a comment is one with it. */
const tokens =
  /<\/?w:p(?:Pr)?(?:\s[^>]*)?\/?>|<w:(commentRange(?:Start|End))\b[^>]*>(?:<\/w:\1>)?|<w:r(?:\s[^>]*)?>(?:(?!<\/?w:[rt][\s>])[^])*?<w:commentReference\b[^>]*>\s*<\/w:r>|<w:commentReference\b[^>]*>/g;
const words = /<w:(?:t|delText)(?:\s[^>]*)?>([^<]+)|<(?:w:(?:drawing|pict|object)|m:oMath)[\s>]/g;

type Token = { xml: string; at: number; end: number };
type Range = [from: Token, to: Token];
type Comment = { marks: Token[]; references: Token[] };

const startOf = (id: string) => `<w:commentRangeStart w:id="${id}"/>`;
const endOf = (id: string) => `<w:commentRangeEnd w:id="${id}"/>`;
const isParagraph = ({ xml }: Token) => /^<w:p[\s>]/.test(xml);
const isStart = ({ xml }: Token) => xml.startsWith('<w:commentRangeStart');
const isEnd = ({ xml }: Token) => xml.startsWith('<w:commentRangeEnd');
const commentOf = ({ xml }: Token) => /<w:comment\w+\b[^>]*\bw:id="([^"]*)"/.exec(xml)?.[1];
const paragraphOf = (xml: string) => /^<w:p\s[^>]*\bw14:paraId="([^"]*)"/.exec(xml)?.[1];
const textIn = (xml: string) => Array.from(xml.matchAll(words), ([, text]) => text ?? '\uFFFC').join('');
const textBetween = (xml: string, [from, to]: Range) => textIn(xml.slice(from.end, to.at));

/** Text boxes lie within a paragraph and have comments of their own. */
function readTokens(xml: string) {
  const found: Token[] = [];
  let depth = 0;
  for (const { 0: text, index } of xml.matchAll(tokens)) {
    const one = { xml: text, at: index, end: index + text.length };
    if (text === '</w:p>') depth -= 1;
    if (depth === 0 || (depth === 1 && !isParagraph(one) && text !== '</w:p>')) found.push(one);
    if (isParagraph(one) && !text.endsWith('/>')) depth += 1;
  }
  return found;
}

function readComments(xml: string) {
  const comments = new Map<string, Comment>();
  for (const one of readTokens(xml)) {
    const id = commentOf(one);
    if (!id) continue;
    const comment = comments.get(id) ?? { marks: [], references: [] };
    comments.set(id, comment);
    (isStart(one) || isEnd(one) ? comment.marks : comment.references).push(one);
  }
  return comments;
}

function replace(xml: string, changes: Token[]) {
  let result = '';
  let last = 0;
  for (const { at, end, xml: next } of changes.sort(
    (one, other) => one.at - other.at || one.end - other.end
  )) {
    result += xml.slice(last, at) + next;
    last = end;
  }
  return result + xml.slice(last);
}

/**
 * Lets a comment on several paragraphs begin and end in each of them. So the editor shows it on all its words, and each
 * paragraph takes its piece along wherever it goes. `joinComments` makes one of them again.
 */
export function partComments(xml: string): string {
  if (!xml.includes('<w:commentRangeStart')) return xml;
  const all = readTokens(xml);
  const ends = new Map(all.filter(isEnd).map((one) => [commentOf(one)!, one.at]));
  const changes: Token[] = [];
  const open = new Set<string>();
  let begun: string[] = [];
  let start = 0;
  const add = (at: number, marks: string[]) => changes.push({ at, end: at, xml: marks.join('') });
  for (const one of all) {
    const id = commentOf(one);
    if (isParagraph(one)) [begun, start] = [[...open], one.end];
    else if (/^<\/?w:pPr/.test(one.xml)) start = one.end;
    else if (one.xml === '</w:p>') {
      add(start, begun.map(startOf));
      add(one.at, [...open].map(endOf));
    } else if (id && isStart(one) && ends.get(id)! > one.at) open.add(id);
    else if (id && isEnd(one)) open.delete(id);
  }
  return replace(xml, changes);
}

/**
 * Gives each comment one beginning, one end and its sign again, after the edits. With the last of its words it goes.
 * `original` is what `partComments` answered.
 */
export function joinComments(xml: string, { original, opened }: Versions<string>): string {
  if (!original.includes('<w:commentRangeStart')) return xml;
  const [shown, now] = [readComments(opened), readComments(xml)];
  const comments = Array.from(readComments(original), ([id, { marks, references }]) => {
    return { id, marks, whole: [marks[0], marks.at(-1)] as Range, sign: references[0] };
  }).filter(({ whole: [from, to] }) => from && isStart(from) && isEnd(to));
  const isApart = watchParagraphs(xml, original);
  const ranges = new Map(
    comments.map(({ id, marks, whole }) => {
      const { length } = textBetween(original, whole);
      const found = findRanges(now.get(id)?.marks ?? [], (gap) => isApart(gap, marks, length));
      const lengths = found.map((range) => textBetween(xml, range).length);
      const most = Math.max(0, ...lengths);
      return [id, most > 0 || length === 0 ? found[lengths.indexOf(most)] : undefined];
    })
  );

  /** Of several comments on the same words, such as replies, the editor shows one. The others go where that goes. */
  const findLeading = (whole: Range, range: Range | undefined) => {
    const own = textBetween(original, whole);
    for (const other of comments) {
      const leading = shown.has(other.id) && ranges.get(other.id);
      const from = whole[0].at > other.whole[0].at ? whole[0] : other.whole[0];
      const to = whole[1].at < other.whole[1].at ? whole[1] : other.whole[1];
      if (!leading || from.at > to.at) continue;
      const shared = textBetween(original, [from, to]);
      const text = textBetween(xml, leading);
      const isSame = shared === own && shared === textBetween(original, other.whole);
      if (range ? isSame && text !== textBetween(xml, range) : isSame || (shared && text.includes(shared)))
        return leading;
    }
  };

  const changes: Token[] = [];
  const add = (at: number, text: string) => changes.push({ at, end: at, xml: text });
  const drop = (some: Token[]) => changes.push(...some.map((one) => ({ ...one, xml: '' })));
  for (const { id, whole, sign } of comments) {
    const { marks, references } = now.get(id) ?? { marks: [], references: [] };
    const reference = sign?.xml.replace(/^<w:commentReference.*/s, '<w:r>$&</w:r>') ?? '';
    const range = ranges.get(id);
    const leading = shown.has(id) ? undefined : findLeading(whole, range);
    if (leading) {
      drop([...marks, ...references]);
      add(leading[0].end, startOf(id));
      add(leading[1].end, endOf(id) + reference);
    } else if (range) {
      drop(marks.filter((one) => !range.includes(one)));
      // Some programs put the sign elsewhere.
      const isInPlace = (one: Token) => isBehind(xml, range, one) || !isBehind(original, whole, sign!);
      if (!sign || (references.length === 1 && isInPlace(references[0]!))) continue;
      drop(references);
      add(range[1].end, reference);
    } else drop([...marks, ...references]);
  }
  return replace(xml, changes);
}

const isBehind = (xml: string, [, end]: Range, sign: Token) =>
  sign.at >= end.end && textBetween(xml, [end, sign]) === '';

/**
 * Tells whether pieces of a comment have gone so far apart that more of other text than its own stands between them. What is
 * new there doesn't count.
 */
function watchParagraphs(xml: string, original: string) {
  const known = new Set(Array.from(original.matchAll(/<w:p\s[^>]*>/g), ([one]) => paragraphOf(one)));
  return ([from, to]: Range, marks: Token[], length: number) => {
    const own = new Set(
      marks.map(({ at }) => paragraphOf(original.slice(original.lastIndexOf('<w:p ', at))))
    );
    const others = xml
      .slice(from.end, to.at)
      .split(/(?=<w:p\s)/)
      .filter((one) => known.has(paragraphOf(one)) && !own.has(paragraphOf(one)));
    return textIn(others.join('')).length > length;
  };
}

/** Pieces that follow each other are one. */
function findRanges(marks: Token[], isApart: (gap: Range) => boolean) {
  const ranges: Range[] = [];
  let start: Token | undefined;
  for (const mark of marks) {
    const last = ranges.at(-1);
    if (isStart(mark)) start ??= mark;
    else {
      if (last && (!start || !isApart([last[1], start]))) last[1] = mark;
      else if (start) ranges.push([start, mark]);
      start = undefined;
    }
  }
  return ranges;
}
