import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Rule } from 'eslint';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Which folders a folder may import besides itself. The longest matching folder decides. */
const mayImport: Record<string, string[]> = {
  domain: [],
  contract: ['domain'],
  'interface/core': ['contract', 'domain', 'interface/platform', 'interface/messages'],
  'interface/components': ['contract', 'domain', 'interface/core', 'interface/platform'],
  'interface/platform': ['contract', 'domain'],
  'interface/features': [
    'contract',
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
  host: ['contract', 'domain', 'pdf-templates'],
  'stand-in': ['contract'],
  helpers: ['contract', 'domain'],
  'pdf-templates': ['domain'],
  service: ['contract', 'domain', 'pdf-templates']
};
const folders = Object.keys(mayImport).sort((a, b) => b.length - a.length);

/** Keeps the folders apart, the page's features behind their index.ts, and the service's from importing each other. */
export const borders: Rule.RuleModule = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const file = relative(root, context.filename);
    const home = folderOf(file);
    if (!home || file.endsWith('.test.ts')) return {};

    const check = (node: Rule.Node, source: unknown) => {
      if (typeof source !== 'string') return;
      const target = resolve(file, source);
      const folder = target && folderOf(target);
      if (!folder) return;
      if (folder !== home && !mayImport[home]?.includes(folder)) {
        context.report({ node, message: `${home}/ may not import from ${folder}/` });
      } else if (
        folder === 'interface/features' &&
        featureOf(target) !== featureOf(file) &&
        !target.endsWith('/index.ts')
      ) {
        context.report({ node, message: `Reach the feature "${featureOf(target)}" through its index.ts` });
      } else if (folder === 'service' && importsBack(dirname(target), dirname(file))) {
        context.report({
          node,
          message: `${dirname(target)}/ imports this feature already; tell it by an event`
        });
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

function resolve(file: string, source: string) {
  if (source.startsWith('.')) return join(dirname(file), source);
  const alias = /^#([^/]+)\/(.*)$/.exec(source);
  if (!alias) return;
  const [, name = '', rest = ''] = alias;
  return ['core', 'components', 'platform', 'features'].includes(name)
    ? `interface/${name}/${rest}`
    : `${name}/${rest}`;
}

/** Whether the feature of the service that is imported here imports this one as well. */
function importsBack(target: string, home: string) {
  if (target === home || target === 'service' || home === 'service') return false;
  return readdirSync(join(root, target))
    .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
    .some((name) => readFileSync(join(root, target, name), 'utf8').includes(`'../${basename(home)}/`));
}

const folderOf = (path: string) => folders.find((folder) => path.startsWith(`${folder}/`));
const featureOf = (path: string) => path.split('/')[2];
