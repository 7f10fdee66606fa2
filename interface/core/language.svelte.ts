import { IntlMessageFormat } from 'intl-messageformat';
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
type Load = () => Promise<{ default: Record<string, string> }>;

/** The pages before the sign-in have few texts of their own; the others load with the first page behind it. */
const catalogues: Record<LanguageCode, { entrance: Load; workspace: Load }> = {
  sr: {
    entrance: () => import('virtual:messages/sr/entrance'),
    workspace: () => import('virtual:messages/sr/workspace')
  },
  en: {
    entrance: () => import('virtual:messages/en/entrance'),
    workspace: () => import('virtual:messages/en/workspace')
  },
  de: {
    entrance: () => import('virtual:messages/de/entrance'),
    workspace: () => import('virtual:messages/de/workspace')
  },
  sl: {
    entrance: () => import('virtual:messages/sl/entrance'),
    workspace: () => import('virtual:messages/sl/workspace')
  }
};

let texts = $state.raw<Record<string, string>>({});
let formats = new Map<string, IntlMessageFormat>();

class Language {
  /** The stored language, else the browser's where we speak it, else Serbian. */
  code = $state<LanguageCode>(storedLanguage() ?? browserLanguage() ?? 'sr');
  /** True while the messages of a newly chosen language are loading. */
  changing = $state(false);
  #isWorkspaceOpen = false;
  #choices = 0;

  start = () => this.#load('entrance');

  /** Loads the texts of the pages behind the sign-in, once. */
  async openWorkspace() {
    if (this.#isWorkspaceOpen) return;
    await this.#load('workspace');
    this.#isWorkspaceOpen = true;
  }

  async choose(code: LanguageCode) {
    const choice = (this.#choices += 1);
    this.changing = code !== this.code;
    if (!this.changing) return;
    try {
      const { entrance, workspace } = catalogues[code];
      const parts = await Promise.all(this.#isWorkspaceOpen ? [entrance(), workspace()] : [entrance()]);
      if (choice !== this.#choices) return;
      formats = new Map();
      texts = Object.assign({}, ...parts.map((part) => part.default)) as Record<string, string>;
      this.code = code;
      markPage(code);
      storeLanguage(code);
    } finally {
      if (choice === this.#choices) this.changing = false;
    }
  }

  async #load(part: 'entrance' | 'workspace'): Promise<void> {
    const { code } = this;
    const catalogue = await catalogues[code][part]();
    if (code !== this.code) return this.#load(part);
    texts = { ...texts, ...catalogue.default };
    markPage(code);
  }
}

function markPage(code: LanguageCode) {
  document.documentElement.lang = describe(code).page;
}

export const language = new Language();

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

/** For keys put together while running ("units.KGM"): a key that doesn't exist gives `default`, else itself. */
export function translateAny(key: string, options: { values?: Values; default?: string } = {}) {
  const text = texts[key];
  if (text === undefined) return options.default ?? key;
  if (!options.values) return text;
  try {
    return String(formatOf(key, text).format(options.values));
  } catch (error) {
    console.error('This text can not be formatted:', text, error);
    return text;
  }
}

function formatOf(key: string, text: string) {
  const format =
    formats.get(key) ?? new IntlMessageFormat(text, getIntlLocale(), undefined, { ignoreTag: true });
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
