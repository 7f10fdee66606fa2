/** A word and its place in points from the page's upper left corner, upright as the page is read. */
export type Word = {
  text: string;
  x: number;
  y: number;
  w: number;
  h: number;
  /** From 0 to 1, of words that were recognised in a picture. */
  sure?: number;
  /** How far its line has sunk here, on a page that was laid crooked into the scanner. */
  sinks?: number;
};

/** Words in reading order, a list for each line of the page. */
export function linesOf(words: Word[]): Word[][] {
  const lines: { middle: number; h: number; words: Word[] }[] = [];
  for (const word of words.toSorted((one, other) => middleOf(one) - middleOf(other))) {
    const middle = middleOf(word);
    const line = lines.at(-1);
    if (line && middle - line.middle < Math.min(word.h, line.h) * 0.55) line.words.push(word);
    else lines.push({ middle, h: word.h, words: [word] });
  }
  return lines.map((line) => line.words.sort((one, other) => one.x - other.x));
}

/** Columns stay apart as tabs. */
export const lineText = (line: Word[]) =>
  line.map((word, index) => (index > 0 ? gapBetween(line[index - 1]!, word) : '') + word.text).join('');

export const textOf = (words: Word[]) => linesOf(words).map(lineText).join('\n');

const middleOf = ({ y, h, sinks = 0 }: Word) => y + h / 2 - sinks;
const gapBetween = (before: Word, word: Word) =>
  word.x - before.x - before.w > Math.max(before.h, word.h) * 1.1 ? '\t' : ' ';
