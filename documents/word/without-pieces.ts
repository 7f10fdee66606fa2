export type Piece = [start: number, end: number];

/** A text without some pieces, which may come in any order and lie within each other. */
export function withoutPieces(text: string, pieces: Piece[]) {
  let result = '';
  let at = 0;
  for (const [start, end] of pieces.sort(([one], [other]) => one - other)) {
    result += text.slice(at, Math.max(at, start));
    at = Math.max(at, end);
  }
  return result + text.slice(at);
}
