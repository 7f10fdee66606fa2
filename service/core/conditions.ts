import { foldText } from '#domain/search-text.ts';

type Value = string | number;
type Chosen = Value | boolean | null | undefined;

/** As `foldText` does with the letters that names here are written in. */
const plainLetters = { ŠšŚś: 's', ČčĆć: 'c', Žž: 'z', Đđ: 'd', Ää: 'a', Öö: 'o', Üü: 'u' };
/** By it names are found, and stand in order: "Šumadija" lies beside "Sava", not behind "Zlatar". */
export const folded = (sql: string) => {
  const plain = Object.entries(plainLetters)
    .flatMap(([letters, letter]) => [...letters].map((one) => [one, letter] as const))
    .reduce((text, [one, letter]) => `replace(${text}, '${one}', '${letter}')`, sql);
  return `replace(lower(${plain}), 'dj', 'd')`;
};

/**
 * What a list is narrowed by. What its reader leaves open narrows nothing: neither nothing at all nor "" nor false. The
 * named values are for other parts of the statement too.
 */
export class Conditions {
  readonly values: Record<string, Value>;
  readonly #tests: string[] = [];

  constructor(values: Record<string, Value> = {}) {
    this.values = { ...values };
  }

  /** As it stands after WHERE. */
  get sql() {
    return this.#tests.join(' AND ') || 'TRUE';
  }

  /** Each "?" stands for what was chosen. A test alone always holds. */
  add(test: string, ...choice: [chosen?: Chosen]) {
    // A default value would take a choice that was left open for none.
    const chosen = choice.length > 0 ? choice[0] : true;
    if (chosen === undefined || chosen === null || chosen === '' || chosen === false) return this;
    const name = `value${this.#tests.length}`;
    this.#tests.push(test.replaceAll('?', `:${name}`));
    if (test.includes('?')) this.values[name] = chosen === true ? 1 : chosen;
    return this;
  }

  /** Each word of a typed text must be found. */
  addWords(text: string | undefined, test = 'instr(search_text, ?) > 0') {
    for (const word of foldText(text ?? '').split(' ')) this.add(test, word);
    return this;
  }

  /** Finds a typed text in any of these columns, whatever its case. */
  addText(text: string | undefined, columns: string[]) {
    const typed = text?.trim().replace(/[\\%_]/g, '\\$&');
    const anyOf = columns.map((column) => `${column} LIKE ? ESCAPE '\\'`).join(' OR ');
    return this.add(`(${anyOf})`, typed && `%${typed}%`);
  }
}
