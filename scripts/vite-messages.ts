import { createHash } from 'node:crypto';
import { parse, TYPE } from '@formatjs/icu-messageformat-parser';
import type { Plugin, Rolldown } from 'vite';
import { locales, messagesFolder, prepareMessages } from './messages.ts';

type Texts = ReturnType<typeof prepareMessages>;
type Chunks = Record<string, Rolldown.RenderedChunk>;
/** The modules that an `import()` loads, by the name of its catalogue. */
type Entrances = Map<string, Set<string>>;

const moduleName = 'virtual:messages';
const folderMark = '__TEXTS_FOLDER__';

/**
 * Texts load with the code that says them, and nobody declares or awaits anything: every `import()` of the
 * built page also fetches a catalogue, in the current language, of the texts whose keys stand in the code that
 * comes ("invoices.title"; for `units.${code}` all units). Where a key comes from elsewhere, such as a
 * notification's, the page fetches its whole area. In development all texts come at once; unit tests see keys.
 */
export function messages(): Plugin {
  let texts: Texts;
  let catalogues: Catalogues | undefined;
  let isBuilt = false;
  const entrances: Entrances = new Map();

  return {
    name: 'velmora-messages',
    enforce: 'post',
    // Texts with values come parsed, so the page needs no parser.
    config: () => ({
      resolve: {
        alias: [
          {
            find: /^@formatjs\/icu-messageformat-parser$/,
            replacement: '@formatjs/icu-messageformat-parser/no-parser.js'
          }
        ]
      }
    }),
    buildStart() {
      texts = prepareMessages();
      isBuilt = this.environment.mode === 'build' && this.environment.name === 'client';
    },
    resolveId: (id) => (id === moduleName ? `\0${id}` : undefined),
    load(id) {
      if (id !== `\0${moduleName}`) return;
      const areas = process.env.VITEST ? [] : areasOf(texts);
      return `export const areas = ${JSON.stringify(areas)};\n${isBuilt ? fetching : atHand(texts)}`;
    },

    async transform(code, id) {
      const isOurs = /\/interface\/|\/\.svelte-kit\/generated\//.test(id) && !id.includes('/node_modules/');
      if (!isOurs || this.environment.name !== 'client' || process.env.VITEST) return;
      let changed = code;
      for (const [whole, member = '', quote, path = '', name] of code.matchAll(dynamicImport)) {
        const target = await this.resolve(path, id);
        if (!target) continue;
        const catalogue = catalogueName(target.id);
        entrances.set(catalogue, (entrances.get(catalogue) ?? new Set()).add(target.id));
        // Naming what is taken of a module keeps the rest of it out of the page.
        const taken = member && name ? `.then(({ ${name} }) => ({ ${name} }))` : '';
        const load = `withTexts("texts:${catalogue}", import(${quote}${path}${quote})${taken})`;
        changed = changed.replaceAll(whole, `${member}${load}${name ? `).${name}` : ''}`);
      }
      if (changed === code) return;
      return { code: `${changed}\nimport { withTexts } from '#core/language.svelte.ts';`, map: null };
    },
    renderChunk(code, _chunk, _options, { chunks }) {
      if (!isBuilt) return;
      catalogues ??= new Catalogues(texts, entrances, chunks);
      const { folder, parts } = catalogues;
      return code
        .replace(folderMark, folder)
        .replace(/(["'`])texts:(\w+)\1/g, (_, _quote, name: string) =>
          parts.has(name) ? `"${name}"` : '""'
        );
    },
    generateBundle() {
      for (const [fileName, source] of catalogues?.files() ?? []) {
        this.emitFile({ type: 'asset', fileName, source });
      }
    },

    hotUpdate({ file }) {
      if (!file.startsWith(messagesFolder) || !file.endsWith('.json')) return;
      texts = prepareMessages();
      const module = this.environment.moduleGraph.getModuleById(`\0${moduleName}`);
      if (module) this.environment.moduleGraph.invalidateModule(module);
      this.environment.hot.send({ type: 'full-reload' });
      return [];
    }
  };
}

const fetching = `export async function fetchTexts(language, name) {
  const answer = await fetch(\`/${folderMark}/\${language}/\${name}.json\`);
  if (!answer.ok) throw new Error(\`The texts "\${name}" answered \${answer.status}\`);
  return answer.json();
}`;

function atHand(texts: Texts) {
  const all = locales.map((locale) => [locale, textsIn(locale, texts, texts.keys())]);
  return `const all = JSON.parse(${JSON.stringify(JSON.stringify(Object.fromEntries(all)))});
export const fetchTexts = async (language) => all[language];`;
}

/** Which texts each `import()` brings, seen from the finished chunks: only there it is known what they hold. */
class Catalogues {
  readonly parts = new Map<string, Set<string>>();
  readonly folder: string;
  readonly #texts: Texts;

  constructor(texts: Texts, entrances: Entrances, chunks: Chunks) {
    this.#texts = texts;
    const keysOf = new Map(Object.values(chunks).map((chunk) => [chunk.fileName, keysIn(chunk, texts)]));
    const collect = (modules: Set<string>) => {
      const seen = new Set<string>();
      const visit = (fileName: string) => {
        if (seen.has(fileName) || !chunks[fileName]) return;
        seen.add(fileName);
        chunks[fileName].imports.forEach(visit);
      };
      for (const { fileName, facadeModuleId, moduleIds } of Object.values(chunks)) {
        if (modules.has(facadeModuleId ?? '') || moduleIds.some((id) => modules.has(id))) visit(fileName);
      }
      return new Set([...seen].flatMap((fileName) => [...(keysOf.get(fileName) ?? [])]));
    };
    // Nearly all that is opened later shares these chunks (vite.config.ts): their texts would come each time anew.
    const shared = Object.values(chunks).filter(({ name }) => ['dialogs', 'share', 'company'].includes(name));
    const atStart = collect(entrances.get(startName) ?? new Set()).union(
      new Set(shared.flatMap(({ fileName }) => [...(keysOf.get(fileName) ?? [])]))
    );
    for (const [name, modules] of entrances) {
      const keys = name === startName ? atStart : collect(modules).difference(atStart);
      if (keys.size > 0) this.parts.set(name, keys);
    }
    for (const area of areasOf(texts)) {
      this.parts.set(area, new Set([...texts.keys()].filter((key) => key.startsWith(`${area}.`))));
    }
    const content = JSON.stringify([[...texts], [...this.parts].map(([name, keys]) => [name, ...keys])]);
    this.folder = `_app/immutable/texts/${hash(content)}`;
  }

  *files() {
    for (const [name, keys] of this.parts) {
      for (const locale of locales) {
        const fileName = `${this.folder}/${locale}/${name}.json`;
        yield [fileName, JSON.stringify(textsIn(locale, this.#texts, keys))] as const;
      }
    }
  }
}

function keysIn({ modules }: Rolldown.RenderedChunk, texts: Texts) {
  const keys = new Set<string>();
  const start = new RegExp(`['"\`]((?:${areasOf(texts).join('|')})\\.[\\w.]*)(\\$\\{)?`, 'g');
  for (const [id, { code }] of Object.entries(modules)) {
    if (id.includes('/node_modules/')) continue;
    for (const [, written = '', goesOn] of code?.matchAll(start) ?? []) {
      if (texts.has(written) && !goesOn) keys.add(written);
      else {
        const beginning = goesOn || written.endsWith('.') ? written : `${written}.`;
        for (const key of texts.keys()) if (key.startsWith(beginning)) keys.add(key);
      }
    }
  }
  return keys;
}

/** `import('./x.ts')`, also as `(await import('./x.ts')).part` */
const dynamicImport = /(\(await )?\bimport\((['"`])([.#/][^'"`]+)\2\)(?:\)\.(?!default\b)(\w+))?/g;

const startName = 'start';
/** The root layout and the error page are always loaded, together. */
const catalogueName = (moduleId: string) =>
  /\/nodes\/[01]\.js$/.test(moduleId) ? startName : `p${hash(moduleId.replace(projectFolder, ''))}`;
const projectFolder = process.cwd();
const hash = (content: string) => createHash('sha256').update(content).digest('hex').slice(0, 8);

const areasOf = (texts: Texts) => [...new Set([...texts.keys()].map((key) => key.split('.')[0] ?? ''))];

const textsIn = (locale: (typeof locales)[number], texts: Texts, keys: Iterable<string>) =>
  Object.fromEntries([...keys].map((key) => [key, parsed(texts.get(key)?.[locale] ?? '')]));

function parsed(text: string) {
  const elements = parse(text, { ignoreTag: true, captureLocation: false });
  return elements.every(({ type }) => type === TYPE.literal) ? text : elements;
}
