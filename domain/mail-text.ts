/** Those of U+00A0 and after, in their order. */
const western =
  `nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute
  micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave
  Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml
  Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth
  ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml`.split(
    /\s+/
  );
const others = `Ccaron Č ccaron č Cacute Ć cacute ć Dstrok Đ dstrok đ Scaron Š scaron š Zcaron Ž zcaron ž OElig Œ oelig œ
  ndash – mdash — lsquo ‘ rsquo ’ sbquo ‚ ldquo “ rdquo ” bdquo „ lsaquo ‹ rsaquo › bull • hellip … permil ‰ euro € trade ™
  minus − larr ← rarr →`;

const signs = new Map([
  ...western.map((name, place) => [name, String.fromCharCode(0xa0 + place)] as const),
  ...[...others.matchAll(/(\w+) (\S)/g)].map(([, name, sign]) => [name!, sign!] as const),
  ...Object.entries({ nbsp: ' ', shy: '', amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" })
]);

/** What HTML writes by name or number. */
export const decodeSigns = (text: string) =>
  text.replace(
    /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,6}\d{0,2}));/gi,
    (sign, code: string, hex: string, name: string) => {
      if (name) return signs.get(name) ?? signs.get(name.toLowerCase()) ?? sign;
      const number = code ? Number(code) : parseInt(hex, 16);
      return number > 0 && number <= 0x10ffff ? String.fromCodePoint(number) : sign;
    }
  );

const tokens =
  // A tag ends at the next one's beginning, or a stranger's row of them would be read again from each. Those that never end
  // are one text.
  /<!--[\s\S]*?(?:-->|$)|(?:<(?!!--)[^<>]*(?=<|$))+|<![^<>]*>|<(\/?)([a-z][\w:-]*)(?![\w:-])((?:"[^"<]*"|'[^'<]*'|[^'"<>])*)>|[^<]+|<[^<]*/gi;

const blocks = new Set(
  `address article blockquote body center dd div dl dt fieldset figure footer form h1 h2 h3 h4 h5 h6 header hr html li main
   nav ol p pre section table tbody tfoot thead tr ul`.split(/\s+/)
);

/** Something that holds until its element ends, whatever lies within. */
class Stretch {
  #name = '';
  #depth = 0;

  get isOpen() {
    return this.#depth > 0;
  }
  enter(name: string, begins: boolean) {
    if (this.isOpen ? name === this.#name : begins) {
      this.#name = name;
      this.#depth += 1;
    }
  }
  leave(name: string) {
    if (this.isOpen && name === this.#name) this.#depth -= 1;
  }
}

/** Nobody may take an old price for one that holds. */
const crossOut = (text: string) => text.replace(/[^\s\u0336]/gu, '$&\u0336');

/**
 * HTML as the lines of text that somebody sees who reads it: with the columns of its tables, the numbers of its lists, and
 * crossed out what is crossed out there.
 */
export function linesOf(html: string) {
  const pieces: string[] = [];
  /** What stands between two words counts only once the next one comes. */
  let gap: '' | ' ' | '\n' = '';
  /** Nothing stands in this line yet, or in this cell. */
  let isFresh = true;
  let cells = 0;
  const lists: { next?: number }[] = [];
  const [unseen, kept, crossed] = [new Stretch(), new Stretch(), new Stretch()];

  const write = (words: string) => {
    if (gap && !isFresh) pieces.push(gap);
    gap = '';
    pieces.push(words);
    isFresh = words.endsWith('\n');
  };

  function begin(name: string, attributes: string) {
    unseen.enter(name, /^(head|style|script|title)$/.test(name));
    kept.enter(name, name === 'pre' || /white-space\s*:\s*pre/i.test(attributes));
    crossed.enter(name, /^(s|del|strike)$/.test(name) || /line-through/i.test(attributes));
    if (name === 'ol') lists.push({ next: Number(/\bstart="?(\d{1,9})/i.exec(attributes)?.[1] ?? 1) });
    if (name === 'ul') lists.push({});
    if (name === 'td' || name === 'th') {
      // The last paragraph of the cell before ends no line.
      if (cells > 0) gap = '';
      write(cells > 0 ? '\t' : '');
      isFresh = true;
      cells += 1;
    }
    if (name !== 'li') return;
    const list = lists.at(-1);
    write(list?.next === undefined ? '- ' : `${list.next++}. `);
    isFresh = true;
  }

  for (const [token, slash, tag = '', attributes = ''] of html.matchAll(tokens)) {
    const name = tag.toLowerCase();
    if (name) {
      if (blocks.has(name)) gap = '\n';
      if (name === 'tr') {
        // A row ends its line also where its last cell is empty.
        if (slash && cells > 1) isFresh = false;
        cells = 0;
      }
      if (!slash) begin(name, attributes);
      else {
        for (const stretch of [unseen, kept, crossed]) stretch.leave(name);
        if (name === 'ol' || name === 'ul') lists.pop();
      }
      if (name === 'br') {
        // Blanks before it end no line.
        if (gap === ' ') gap = '';
        write('\n');
      }
    } else if (!unseen.isOpen && !/^<!(?:--|[^>]*>)/.test(token)) {
      const words = kept.isOpen ? token : token.replace(/[ \t\r\n\f]+/g, ' ');
      const isLoose = (place: number) => !kept.isOpen && words.at(place) === ' ';
      if (isLoose(0)) gap ||= ' ';
      const shown = decodeSigns(words.slice(Number(isLoose(0)), isLoose(-1) ? -1 : undefined));
      if (!shown) continue;
      write((crossed.isOpen ? crossOut(shown) : shown).replaceAll('\u00a0', ' '));
      if (isLoose(-1)) gap = ' ';
    }
  }
  return pieces.join('');
}
