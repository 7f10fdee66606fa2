import { strFromU8 } from 'fflate';
import { documentText, openPackage } from '../reading/package-text.ts';
import { readSheets, type Sheet } from '../reading/sheet-text.ts';

type Text = { text: string; pageCount: number };

const blocks = (texts: string[]) => texts.filter(Boolean).join('\n\n');

/** Each sheet that holds something under its name, a line for each row. */
export function spreadsheetText(bytes: Uint8Array): Text {
  const sheets = readSheets(openPackage(bytes).parts);
  return { text: blocks(sheets.map(sheetBlock)), pageCount: sheets.length };
}

function sheetBlock({ name, rows }: Sheet) {
  const lines = rows
    .map((cells) => cells.map(cellText).filter(Boolean).join('\t'))
    .filter((line) => line !== '');
  return lines.length > 0 ? [`# ${name}`, ...lines].join('\n') : '';
}

const cellText = (value: Sheet['rows'][number][number]) =>
  (value instanceof Date ? value.toISOString() : String(value)).trim();

/** Each slide under its place in the show, with the speaker's notes. */
export function presentationText(bytes: Uint8Array): Text {
  const { parts } = openPackage(bytes);
  const textOf = (name: string) => (parts[name] ? documentText(strFromU8(parts[name])).trim() : '');
  const numbers = Object.keys(parts)
    .flatMap((name) => /^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1] ?? [])
    .sort((one, other) => Number(one) - Number(other));
  const slides = numbers.map((number, index) => {
    const slide = textOf(`ppt/slides/slide${number}.xml`);
    const notes = textOf(`ppt/notesSlides/notesSlide${number}.xml`);
    const lines = [`# Slide ${index + 1}`, slide, notes && `Notes: ${notes}`];
    return slide || notes ? lines.filter(Boolean).join('\n') : '';
  });
  return { text: blocks(slides), pageCount: numbers.length };
}
