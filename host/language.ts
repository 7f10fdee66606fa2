import { app } from './electron.ts';

/** What the host says itself, in the language of the operating system. */
export const inSystemLanguage = <Text>(texts: Record<string, Text>, english: Text): Text =>
  texts[app.getLocale().split('-')[0]!] ?? english;
