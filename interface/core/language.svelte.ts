import { IntlMessageFormat } from 'intl-messageformat';
import { areas, fetchTexts, type ParsedText, type Texts } from 'virtual:messages';
import type { Messages } from '../messages/keys.d.ts';

export const LANGUAGES = [
  { code: 'sr', name: 'Srpski', intl: 'sr-Latn-RS', page: 'sr-Latn' },
  { code: 'en', name: 'English', intl: 'en-GB', page: 'en' },
  { code: 'de', name: 'Deutsch', intl: 'de-DE', page: 'de' },
  { code: 'sl', name: 'Slovenščina', intl: 'sl-SI', page: 'sl' }
] as const;

export type LanguageCode = (typeof LANGUAGES)[number]['code'];
export type MessageKey = keyof Messages;
type Values = Record<string, string | number | Date>;
type Options<Key extends MessageKey> = [Messages[Key]] extends [never]
  ? [options?: { default?: string }]
  : [options: { values: Record<Messages[Key], string | number | Date>; default?: string }];

const storageKey = 'language';
let formats = new Map<string, IntlMessageFormat>();

class Language {
  /** The stored language, else the browser's where we speak it, else Serbian. */
  code = $state<LanguageCode>(storedLanguage() ?? browserLanguage() ?? 'sr');
  /** True while the messages of a newly chosen language are loading. */
  changing = $state(false);
  /** Filled in place, before anything shows the texts, so that only a new language draws the page anew. */
  #texts = $state.raw<Texts>({});
  #catalogues = new Map<string, Promise<void>>();
  #complete = new Set<string>();
  #awaited = new Set<string>();
  #choices = 0;

  async choose(code: LanguageCode) {
    const choice = (this.#choices += 1);
    this.changing = code !== this.code;
    if (!this.changing) return;
    try {
      const texts = await this.#loadAllIn(code);
      if (choice !== this.#choices) return;
      formats = new Map();
      this.#texts = texts;
      this.code = code;
      this.markPage();
      storeLanguage(code);
    } finally {
      if (choice === this.#choices) this.changing = false;
    }
  }

  markPage() {
    document.documentElement.lang = describe(this.code).page;
  }

  load(catalogue: string) {
    const loading = this.#catalogues.get(catalogue) ?? this.#add(catalogue);
    this.#catalogues.set(catalogue, loading);
    // Who needs it next tries again.
    loading.catch(() => this.#catalogues.delete(catalogue));
    return loading;
  }

  find = (key: string) => this.#texts[key];

  /** For keys that no code names, such as a notification's: nothing until its area has come. What is no key stays as it is. */
  findLate(key: string) {
    const area = /^(\w+)(\.\w+)+$/.exec(key)?.[1];
    if (!area || !areas.includes(area) || this.#complete.has(area)) return key;
    if (!this.#awaited.has(area)) void this.#addLate(area);
    return '';
  }

  async #add(catalogue: string): Promise<void> {
    const { code } = this;
    const texts = await fetchTexts(code, catalogue);
    if (code !== this.code) return this.#add(catalogue);
    Object.assign(this.#texts, texts);
    this.#complete.add(catalogue);
  }

  async #addLate(area: string) {
    this.#awaited.add(area);
    try {
      await this.load(area);
      this.#texts = { ...this.#texts };
    } catch {
      // Whatever is drawn next asks again.
    } finally {
      this.#awaited.delete(area);
    }
  }

  async #loadAllIn(code: LanguageCode): Promise<Texts> {
    const catalogues = [...this.#catalogues.keys()];
    const parts = await Promise.all(catalogues.map((catalogue) => fetchTexts(code, catalogue)));
    const isComplete = this.#catalogues.size === catalogues.length;
    return isComplete ? (Object.assign({}, ...parts) as Texts) : this.#loadAllIn(code);
  }
}

export const language = new Language();

/** The bundler puts this around every `import()`, so that code and texts arrive together. */
export async function withTexts<Module>(catalogue: string, code: Promise<Module>) {
  const [module] = await Promise.all([code, catalogue && language.load(catalogue)]);
  return module;
}

/** The locale for numbers, dates and sorting in the current language. */
export function getIntlLocale() {
  return describe(language.code).intl;
}

export function getLanguage() {
  return language.code;
}

/** The text of a key in the current language. A template that calls it changes along with the language. */
export function translate<Key extends MessageKey>(key: Key, ...options: Options<Key>): string {
  return translateAny(key, ...(options as [{ values?: Values; default?: string }?]));
}

/**
 * For keys put together while running ("units.KGM"). Without a text they give `default`, else themselves, as does what is
 * no key at all.
 */
export function translateAny(key: string, options: { values?: Values; default?: string } = {}) {
  const text = language.find(key);
  if (text === undefined) return options.default ?? language.findLate(key);
  if (typeof text === 'string') return text;
  try {
    return String(formatOf(key, text).format(options.values));
  } catch (error) {
    console.error(`"${key}" can not be formatted:`, error);
    return text.map((part) => ('value' in part && part.type === 0 ? part.value : '')).join('');
  }
}

function formatOf(key: string, text: ParsedText) {
  const format = formats.get(key) ?? new IntlMessageFormat(text, getIntlLocale());
  formats.set(key, format);
  return format;
}

function describe(code: LanguageCode) {
  return LANGUAGES.find((known) => known.code === code) ?? LANGUAGES[0];
}

function storedLanguage() {
  try {
    return known(localStorage.getItem(storageKey));
  } catch {
    return undefined;
  }
}

function storeLanguage(code: LanguageCode) {
  try {
    localStorage.setItem(storageKey, code);
  } catch {}
}

function browserLanguage() {
  return navigator.languages.map((tag) => known(tag.split('-')[0])).find(Boolean);
}

function known(code: string | null | undefined) {
  return LANGUAGES.find((candidate) => candidate.code === code)?.code;
}
