type Piece = { text: string; href?: string };

const address = /\bhttps?:\/\/[^\s<>"]+|\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63})+/gi;
const behind = '.,;:!?)]}\'"”“';

/** A plain text in pieces, of which the addresses can be followed. The dot or bracket behind one isn't part of it. */
export function linksIn(text: string): Piece[] {
  const pieces: Piece[] = [];
  let end = 0;
  for (const match of text.matchAll(address)) {
    let { length } = match[0];
    while (length > 0 && behind.includes(match[0][length - 1]!)) length -= 1;
    const found = match[0].slice(0, length);
    pieces.push({ text: text.slice(end, match.index) });
    pieces.push({ text: found, href: found.includes('://') ? found : `mailto:${found}` });
    end = match.index + found.length;
  }
  return [...pieces, { text: text.slice(end) }];
}
