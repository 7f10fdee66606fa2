import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Rule } from 'eslint';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Which folders a folder may import besides itself. The longest matching folder decides. */
const mayImport: Record<string, string[]> = {
  domain: [],
  contract: ['domain'],
  documents: ['contract', 'domain'],
  'interface/core': [
    'contract',
    'documents',
    'domain',
    'pdf-templates',
    'interface/platform',
    'interface/messages'
  ],
  'interface/components': ['contract', 'domain', 'interface/core', 'interface/platform'],
  'interface/platform': ['contract', 'domain'],
  'interface/features': [
    'contract',
    'documents',
    'domain',
    'pdf-templates',
    'interface/core',
    'interface/components',
    'interface/platform'
  ],
  'interface/routes': [
    'domain',
    'interface/core',
    'interface/components',
    'interface/features',
    'interface/platform',
    'contract'
  ],
  bridge: ['contract'],
  host: ['contract', 'documents', 'domain', 'pdf-templates'],
  'stand-in': ['contract'],
  helpers: ['contract', 'documents', 'domain'],
  'pdf-templates': ['domain'],
  service: ['contract', 'documents', 'domain', 'pdf-templates', 'interface/messages']
};
const folders = Object.keys(mayImport).sort((a, b) => b.length - a.length);

/** Keeps the folders apart, the page's features behind their index.ts, and features from importing each other in a circle. */
export const borders: Rule.RuleModule = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const file = relative(root, context.filename);
    const home = folderOf(file);
    if (!home || isTest(file)) return {};

    const check = (node: Rule.Node, source: unknown) => {
      if (typeof source !== 'string') return;
      const target = resolve(file, source);
      const folder = target && folderOf(target);
      if (!folder) return;
      const [feature, imported] = [featureOf(file), featureOf(target)];
      if (folder !== home && !mayImport[home]?.includes(folder)) {
        context.report({ node, message: `${home}/ may not import from ${folder}/` });
      } else if (!feature || !imported || feature === imported) {
        return;
      } else if (folder === 'interface/features' && !target.endsWith('/index.ts')) {
        context.report({ node, message: `Reach the feature "${basename(imported)}" through its index.ts` });
      } else {
        const way = wayBetween(imported, feature);
        if (way) context.report({ node, message: `This closes a circle: ${[feature, ...way].join(' → ')}` });
      }
    };
    return {
      ImportDeclaration: (node) => check(node, node.source.value),
      ExportNamedDeclaration: (node) => check(node, node.source?.value),
      ExportAllDeclaration: (node) => check(node, node.source.value),
      ImportExpression: (node) => check(node, node.source.type === 'Literal' ? node.source.value : undefined)
    };
  }
};

/** Keeps each feature of the service the only one that writes its tables. Those of the core, and samples, are free. */
export const tables: Rule.RuleModule = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const file = relative(root, context.filename);
    const feature = featureOf(file);
    if (folderOf(file) !== 'service' || !feature || isTest(file) || /\/(sample|[^/]+\.double\.ts)/.test(file))
      return {};

    const check = (node: Rule.Node, table: unknown) => {
      const owner = (owners ??= readOwners()).get(String(table));
      if (owner && owner !== feature && owner !== 'service/core')
        context.report({ node, message: `Only ${owner} writes the table "${String(table)}"` });
    };
    const checkSql = (node: Rule.Node, text: unknown) => {
      if (typeof text === 'string') for (const [, table] of text.matchAll(writtenTable)) check(node, table);
    };
    return {
      Literal: (node) => checkSql(node, node.value),
      TemplateElement: (node) => checkSql(node, node.value.cooked),
      CallExpression({ callee, arguments: [table] }) {
        if (callee.type !== 'MemberExpression' || table?.type !== 'Literal') return;
        if (
          callee.property.type === 'Identifier' &&
          /^(insert|update|updateVersion)$/.test(callee.property.name)
        )
          check(table as Rule.Node, table.value);
      }
    };
  }
};

/** Styles read only names that are set somewhere: with a mistyped one the browser leaves the whole line out. */
export const tokens: Rule.RuleModule = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    return {
      Program() {
        const { text } = context.sourceCode;
        for (const { 1: name = '', index } of text.matchAll(/var\((--[\w-]+)/g)) {
          if ((setNames ??= readSetNames()).has(name) || isOfLibrary(name)) continue;
          const loc = context.sourceCode.getLocFromIndex(index);
          context.report({ loc, message: `No style sets ${name}` });
        }
      }
    };
  }
};

/** The menus' and selects' library measures these. */
const isOfLibrary = (name: string) => name.startsWith('--bits-');
let setNames: Set<string> | undefined;

function readSetNames() {
  const found = new Set<string>();
  for (const name of readdirSync(join(root, 'interface'), { recursive: true, encoding: 'utf8' })) {
    if (!/\.(css|svelte|ts)$/.test(name)) continue;
    const text = readFileSync(join(root, 'interface', name), 'utf8');
    for (const [set] of text.matchAll(/(?<!var\()--[a-z][\w-]*/g)) found.add(set);
  }
  return found;
}

/** Tables that the first step of another feature has made. */
const movedTables = {
  document_groups: 'service/archive',
  document_subgroups: 'service/archive',
  drive_folder_shares: 'service/share'
};
const writtenTable = /(?:INSERT (?:OR \w+ )?INTO|REPLACE INTO|DELETE FROM|UPDATE(?: OR \w+)?)\s+(\w+)/g;
const madeTable = /(?:CREATE (?:VIRTUAL )?TABLE(?: IF NOT EXISTS)?|RENAME TO)\s+(\w+)/g;
let owners: Map<string, string> | undefined;

function readOwners() {
  const found = new Map<string, string>();
  for (const { feature, text } of featureFiles('service'))
    for (const [, table = ''] of text.matchAll(madeTable)) found.set(table, feature);
  for (const [table, owner] of Object.entries(movedTables)) found.set(table, owner);
  return found;
}

function resolve(file: string, source: string) {
  if (source.startsWith('.')) return join(dirname(file), source);
  const alias = /^#([^/]+)\/(.*)$/.exec(source);
  if (!alias) return;
  const [, name = '', rest = ''] = alias;
  return ['core', 'components', 'platform', 'features'].includes(name)
    ? `interface/${name}/${rest}`
    : `${name}/${rest}`;
}

const folderOf = (path: string) => folders.find((folder) => path.startsWith(`${folder}/`));
const isTest = (path: string) => path.endsWith('.test.ts');
/** A feature's folder, however deep in it the file lies. */
const featureOf = (path: string) => /^(interface\/features|service)\/[^/]+(?=\/)/.exec(path)?.[0];

let imports: Map<string, Set<string>> | undefined;

/** The features by which one imports another, if it does. */
function wayBetween(from: string, to: string, seen = new Set<string>()): string[] | undefined {
  if (from === to) return [to];
  seen.add(from);
  for (const next of (imports ??= readImports()).get(from) ?? []) {
    const way = seen.has(next) ? undefined : wayBetween(next, to, seen);
    if (way) return [from, ...way];
  }
}

function readImports() {
  const found = new Map<string, Set<string>>();
  for (const { file, feature, text } of [...featureFiles('interface/features'), ...featureFiles('service')]) {
    const known = found.get(feature) ?? found.set(feature, new Set()).get(feature)!;
    for (const [, source = ''] of text.matchAll(importedFile)) {
      const imported = featureOf(resolve(file, source) ?? '');
      if (imported && imported !== feature) known.add(imported);
    }
  }
  return found;
}

function* featureFiles(folder: string) {
  for (const name of readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })) {
    const file = `${folder}/${name}`;
    const feature = featureOf(file);
    if (!feature || !/\.(ts|svelte)$/.test(file) || isTest(file)) continue;
    yield { file, feature, text: readFileSync(join(root, file), 'utf8') };
  }
}

const importedFile = /(?:\bfrom |\bimport\(|^import )'([.#][^']+)'/gm;
