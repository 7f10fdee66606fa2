import { ProgramFailure, runProgram } from '../conversion/run-program.ts';
import type { Word } from './lines.ts';
import { Unreadable } from './unreadable.ts';

type RecognisedPage = { width: number; height: number; words: Word[] };

const wantedLanguages = ['srp_latn', 'srp', 'eng', 'deu', 'slv'];
const pageMs = 60_000;
// One thread a page: several pages at once are faster than one page on all cores.
const env = { OMP_THREAD_LIMIT: '1' };

/** Reads a picture. Places are in the measure of `width`, else in the picture's own points. */
export async function recognise(picture: Uint8Array, width?: number): Promise<RecognisedPage> {
  const languages = await findLanguages();
  const table = await askTesseract(
    ['stdin', 'stdout', '-l', languages, '--psm', '3', '-c', 'tessedit_create_tsv=1'],
    picture
  );
  const rows = table.split('\n').map((row) => row.split('\t'));
  const page = rows.find(([level]) => level === '1');
  if (!page) throw new Unreadable('damaged', 'The picture could not be read');
  const scale = width ? width / Number(page[8]) : 1;

  const found = rows.filter(
    ([level, , , , , , , , , , sure, text]) => level === '5' && Number(sure) > 20 && text?.trim()
  );
  const words = found.map((row) => {
    const [x, y, w, h] = row.slice(6, 10).map((value) => Number(value) * scale) as [
      number,
      number,
      number,
      number
    ];
    return {
      text: row[11]!.trim(),
      x,
      y,
      w,
      h,
      sure: Number(row[10]) / 100,
      line: row.slice(2, 5).join(' ')
    };
  });
  const slope = slopeOf(words);
  return {
    width: Number(page[8]) * scale,
    height: Number(page[9]) * scale,
    words: words.map(({ line: _line, ...word }) => ({ ...word, sinks: word.x * slope }))
  };
}

let languages: Promise<string> | undefined;

/** The program refuses to work when a language that it is asked for isn't installed. */
function findLanguages() {
  languages ??= askTesseract(['--list-langs'])
    .then((list) => {
      const installed = list.split(/\s+/);
      const known = wantedLanguages.filter((language) => installed.includes(language));
      if (!known.length) throw new Unreadable('no-program', 'Tesseract has no language to read');
      return known.join('+');
    })
    .catch((error: unknown) => {
      // Somebody may install it while this runs.
      languages = undefined;
      throw error;
    });
  return languages;
}

async function askTesseract(args: string[], input?: Uint8Array) {
  try {
    return (await runProgram('tesseract', args, { input, timeoutMs: pageMs, env })).toString();
  } catch (error) {
    if (!(error instanceof ProgramFailure)) throw error;
    const reason = ({ missing: 'no-program', 'too-slow': 'too-slow', failed: 'damaged' } as const)[
      error.fault
    ];
    throw new Unreadable(reason, error.message);
  }
}

/** How much the lines sink on their way to the right. */
function slopeOf(words: (Word & { line: string })[]) {
  const lastOfLine = new Map(words.map((word) => [word.line, word]));
  const baseOf = (word: Word) => word.y + word.h;
  const slopes = words.flatMap((word) => {
    const last = lastOfLine.get(word.line)!;
    return last.x - word.x > 60 ? [(baseOf(last) - baseOf(word)) / (last.x - word.x)] : [];
  });
  return slopes.sort((one, other) => one - other)[slopes.length >> 1] ?? 0;
}
