import { foldText } from '#domain/search-text.ts';

type Value = string | number;
type Chosen = Value | boolean | null | undefined;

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
    const tests = columns.map((column) => `${column} LIKE ? ESCAPE '\\'`);
    const typed = text?.trim().replace(/[\\%_]/g, '\\$&');
    return this.add(`(${tests.join(' OR ')})`, typed && `%${typed}%`);
  }
}
