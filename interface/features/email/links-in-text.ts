type Piece = { text: string; href?: string };

const address = /\bhttps?:\/\/[^\s<>"]+|\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63})+/gi;
const behind = '.,;:!?)]}\'"”“';

/** A plain text in pieces, of which the addresses can be followed. The dot or bracket behind one isn't part of it. */
function linksIn(text: string): Piece[] {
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

const mostPieces = 2000;

/** The paragraphs of a plain text. One of thousands of pieces would hold up the page: it stays in one, without links. */
export function paragraphsOf(text: string): Piece[][] {
  const paragraphs = text.trim().split(/\r?\n\r?\n/);
  const pieces = paragraphs.length > mostPieces ? [] : paragraphs.map(linksIn);
  const isHeavy = pieces.length === 0 || pieces.flat().length > 2 * mostPieces;
  return isHeavy ? [[{ text: text.trim() }]] : pieces;
}
