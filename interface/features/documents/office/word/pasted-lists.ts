import type { NewList } from '#documents/word/lists.ts';

/** What a line says of the list it was in. Lines with the same `list` count on; 0 are bullets. */
export type ListedLine = { list: number; level: number } & Pick<NewList, 'format' | 'end' | 'start'>;

const lists = 'ul, ol, menu';
const blocks = `p, div, h1, h2, h3, h4, h5, h6, table, pre, blockquote, section, article, hr, ${lists}`;
const formats: Record<string, string> = {
  a: 'lowerLetter',
  'lower-alpha': 'lowerLetter',
  'lower-latin': 'lowerLetter',
  A: 'upperLetter',
  'upper-alpha': 'upperLetter',
  'upper-latin': 'upperLetter',
  i: 'lowerRoman',
  'lower-roman': 'lowerRoman',
  I: 'upperRoman',
  'upper-roman': 'upperRoman'
};

/**
 * The editor knows lists only as paragraphs with a number. Web pages and mails write them as lists, other office programs
 * as paragraphs that begin with their number: of both, each line says in `data-list` where it belongs.
 */
export function listsAsLines(html: string): string {
  if (!/<li\b|mso-list:|docx-list-/i.test(html)) return html;
  const { head, body } = new DOMParser().parseFromString(html, 'text/html');
  const counts = new ListCounts();
  for (const line of body.querySelectorAll<HTMLElement>('[style*="mso-list:"]')) counts.readOfficeLine(line);
  for (const line of body.querySelectorAll<HTMLElement>('p[class*="docx-list-"]')) counts.readOwnLine(line);
  for (const item of body.querySelectorAll('li')) {
    if (item.parentElement!.matches(lists)) continue;
    // Part of a list may come without what stood around it.
    const list = document.createElement('ul');
    item.before(list);
    for (let next: Element | null = item; next?.localName === 'li'; next = list.nextElementSibling)
      list.append(next);
  }
  for (let list; (list = body.querySelector<HTMLElement>(lists));)
    list.replaceWith(...linesOf(list, 0, counts));
  return head.innerHTML + body.innerHTML;
}

function linesOf(list: HTMLElement, level: number, counts: ListCounts): Element[] {
  const type = list.style.listStyleType || list.style.listStyle || list.getAttribute('type') || '';
  const isBullet = list.localName !== 'ol';
  const line: ListedLine = {
    list: isBullet ? 0 : counts.next(),
    level: Math.min(level, 8),
    format: isBullet ? 'bullet' : (formats[type] ?? 'decimal'),
    end: '.',
    start: Number(list.getAttribute('start') ?? 1)
  };
  return [...list.children].flatMap((item) => {
    if (item.matches(lists)) return linesOf(item as HTMLElement, level + 1, counts);
    const found = blocksIn(item, level, counts);
    const own = found.filter(({ isInner }) => !isInner).map(({ block }) => block);
    const first = own[0];
    if (first && type !== 'none') first.setAttribute('data-list', JSON.stringify(line));
    // What else belongs to the item stands below its text.
    for (const block of own.slice(first && type !== 'none' ? 1 : 0))
      (block as HTMLElement).style.marginLeft = `${36 * (level + 1)}pt`;
    return found.map(({ block }) => block);
  });
}

/** What stands in an item, block by block; those of inner lists are items themselves. */
function blocksIn(parent: Element, level: number, counts: ListCounts) {
  const found: { block: Element; isInner: boolean }[] = [];
  let line: Element | undefined;
  for (const child of [...parent.childNodes]) {
    const element = child instanceof Element ? child : undefined;
    if (element?.matches(lists)) {
      const inner = linesOf(element as HTMLElement, level + 1, counts);
      found.push(...inner.map((block) => ({ block, isInner: true })));
      line = undefined;
    } else if (element?.matches(blocks)) {
      if (element.matches('table, pre, hr') || !element.querySelector(blocks))
        found.push({ block: element.localName === 'div' ? asLine(element) : element, isInner: false });
      else found.push(...blocksIn(element, level, counts));
      line = undefined;
    } else if (line || child.textContent?.trim() || element?.matches('img, :has(img)')) {
      if (!line) found.push({ block: (line = document.createElement('p')), isInner: false });
      line.append(child);
    }
  }
  return found;
}

function asLine(block: Element) {
  const line = document.createElement('p');
  line.setAttribute('style', block.getAttribute('style') ?? '');
  line.append(...block.childNodes);
  return line;
}

type Count = ListedLine & { key: string; value: number };

/** Which lines of other programs belong to one list: those that count on. */
class ListCounts {
  #lists = 0;
  /** The last line of each level. */
  readonly #last: (Count | undefined)[] = [];

  next = () => ++this.#lists;

  readOfficeLine(line: HTMLElement) {
    const [, key, level] = /mso-list:\s*(\S+)\s+level(\d)/.exec(line.getAttribute('style')!) ?? [];
    const sign = line.querySelector('[style*="mso-list:"][style*="gnore"]');
    const text = sign?.textContent?.trim();
    if (!key || !sign || !text) return;
    const [, mark = '', end = ''] = /^(\w+)([.)])$/.exec(text) ?? [];
    const before = this.#last[Number(level) - 1];
    const read = readings(mark).sort(
      (one, other) => Number(isNext(other, before)) - Number(isNext(one, before))
    )[0];
    // Numbers such as "2.1." stay the text that they are.
    if (mark ? !read : /\d/.test(text)) sign.replaceWith(`${text} `);
    else {
      sign.remove();
      this.#note(line, { key, level: Number(level) - 1, end, ...(read ?? { format: 'bullet', value: 0 }) });
    }
  }

  /** Lines that were copied in another document of this editor. */
  readOwnLine(line: HTMLElement) {
    const level = Number(/docx-list-level-(\d)/.exec(line.className)?.[1] ?? 0);
    if (line.classList.contains('docx-list-bullet'))
      return this.#note(line, { key: '', level, end: '', format: 'bullet', value: 0 });
    const type = /docx-list-((?:upper|lower)-\w+)/.exec(line.className)?.[1] ?? '';
    const end = /\)$/.test(line.dataset.listMarker ?? '') ? ')' : '.';
    const before = this.#last[level];
    const value = before && before.format !== 'bullet' ? before.value + 1 : 1;
    this.#note(line, { key: '', level, end, format: formats[type] ?? 'decimal', value });
  }

  #note(line: HTMLElement, read: Omit<Count, 'list' | 'start'>) {
    const before = this.#last[read.level];
    const goesOn = before?.key === read.key && before.end === read.end && isNext(read, before);
    const isBullet = read.format === 'bullet';
    const list = isBullet ? 0 : goesOn ? before.list : this.next();
    const count = { ...read, list, start: goesOn ? before.start : read.value };
    this.#last.length = read.level;
    this.#last[read.level] = count;
    const { level, format, end, start } = count;
    line.setAttribute('data-list', JSON.stringify({ list, level, format, end, start } satisfies ListedLine));
  }
}

const isNext = (read: { format: string; value: number }, before: Count | undefined) =>
  before?.format === read.format && before.value + 1 === read.value;

const digits: Record<string, number> = { i: 1, v: 5, x: 10, l: 50, c: 100, d: 500, m: 1000 };

/** "i" may be the first Roman number and the ninth letter. */
function readings(mark: string) {
  if (/^\d+$/.test(mark)) return [{ format: 'decimal', value: Number(mark) }];
  const size = mark === mark.toLowerCase() ? 'lower' : 'upper';
  const small = mark.toLowerCase();
  const found: { format: string; value: number }[] = [];
  if (/^[ivxlcdm]+$/.test(small)) {
    const values = Array.from(small, (digit) => digits[digit]!);
    const value = values.reduce((sum, one, at) => sum + (one < (values[at + 1] ?? 0) ? -one : one), 0);
    found.push({ format: `${size}Roman`, value });
  }
  if (/^[a-z]$/.test(small)) found.push({ format: `${size}Letter`, value: small.charCodeAt(0) - 96 });
  return found;
}
