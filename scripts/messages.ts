import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { parse, TYPE, type MessageFormatElement } from '@formatjs/icu-messageformat-parser';

export const locales = ['sr', 'en', 'de', 'sl'] as const;
export type Locale = (typeof locales)[number];
export const messagesFolder = fileURLToPath(new URL('../interface/messages/', import.meta.url));

/** What is no quotation mark in a language, or no apostrophe. */
const foreignMarks = { sr: /[”"»«']/, en: /[„"»«']/, de: /[”"»«']/, sl: /[„“”"']/ };

/** One text: the four languages side by side. A branch holds further keys. */
type Text = Record<Locale, string>;
type Branch = { [key: string]: Branch | Text };

export function readMessages() {
  const areas = readdirSync(messagesFolder).filter((file) => file.endsWith('.json'));
  const texts = new Map<string, Text>();
  const collect = (path: string, branch: Branch | Text) => {
    if (Object.values(branch).some((value) => typeof value === 'string')) texts.set(path, branch as Text);
    else for (const [key, inner] of Object.entries(branch as Branch)) collect(`${path}.${key}`, inner);
  };
  for (const file of areas) {
    collect(file.replace('.json', ''), JSON.parse(readFileSync(messagesFolder + file, 'utf8')) as Branch);
  }
  return texts;
}

/** Everything that is wrong with the texts, in words that say where to mend it. */
function findMessageFaults(texts: Map<string, Text>) {
  const faults: string[] = [];
  for (const [key, text] of texts) {
    for (const locale of locales) {
      if (!text[locale]?.trim()) {
        faults.push(`${key}: no text in "${locale}"`);
        continue;
      }
      try {
        const used = placeholders(text[locale]).join(', ');
        const expected = placeholders(text.sr).join(', ');
        if (used !== expected) faults.push(`${key}: "${locale}" fills {${used}}, "sr" fills {${expected}}`);
        // Before a brace, a straight apostrophe would show the brace instead of the value.
        const mark = foreignMarks[locale].exec(text[locale]);
        if (mark) faults.push(`${key}: ${mark[0]} isn't written in "${locale}"`);
      } catch (error) {
        faults.push(`${key}: "${locale}" can't be read: ${(error as Error).message}`);
      }
    }
    const unknown = Object.keys(text).filter((locale) => !locales.includes(locale as Locale));
    if (unknown.length > 0) faults.push(`${key}: unknown language ${unknown.join(', ')}`);
  }
  return faults;
}

function placeholders(text: string) {
  const names = new Set<string>();
  const visit = (elements: MessageFormatElement[]) => {
    for (const element of elements) {
      if (element.type === TYPE.literal || element.type === TYPE.pound) continue;
      names.add(element.value);
      if (element.type === TYPE.plural || element.type === TYPE.select) {
        for (const option of Object.values(element.options)) visit(option.value);
      }
    }
  };
  visit(parse(text, { ignoreTag: true }));
  return [...names].sort();
}

/** Writes the keys as types, each with the values that its text needs. */
function writeMessageTypes(texts: Map<string, Text>) {
  const lines = [...texts].map(([key, text]) => {
    const names = placeholders(text.sr);
    return `  ${JSON.stringify(key)}: ${names.map((name) => JSON.stringify(name)).join(' | ') || 'never'};`;
  });
  const content = `// Written from the texts beside it; don't edit.\nexport type Messages = {\n${lines.join('\n')}\n};\n`;
  const target = `${messagesFolder}keys.d.ts`;
  let current = '';
  try {
    current = readFileSync(target, 'utf8');
  } catch {
    // first run
  }
  if (current !== content) writeFileSync(target, content);
}

export function prepareMessages() {
  const texts = readMessages();
  const faults = findMessageFaults(texts);
  if (faults.length > 0) throw new Error(`Texts need mending:\n  ${faults.join('\n  ')}`);
  writeMessageTypes(texts);
  return texts;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  try {
    prepareMessages();
  } catch (error) {
    console.error((error as Error).message);
    process.exitCode = 1;
  }
}
