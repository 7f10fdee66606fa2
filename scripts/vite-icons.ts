import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Plugin } from 'vite';

type IconSet = {
  icons: Record<string, { body: string }>;
  aliases?: Record<string, { parent: string }>;
};

const require = createRequire(import.meta.url);
const sets = new Map<string, IconSet>();
const virtualPrefix = 'virtual:icon/';

/** One family of outlines for the whole page: a filled icon is drawn only where the family has none. */
const outlines: Record<string, string> = {
  'mdi:alert-outline': 'lucide:triangle-alert',
  'mdi:arrow-right': 'lucide:arrow-right',
  'mdi:certificate': 'lucide:award',
  'mdi:check': 'lucide:check',
  'mdi:close': 'lucide:x',
  'mdi:code-tags': 'lucide:code',
  'mdi:delete': 'lucide:trash-2',
  'mdi:download': 'lucide:download',
  'mdi:draw-pen': 'lucide:signature',
  'mdi:email-plus-outline': 'lucide:mail-plus',
  'mdi:file-document-outline': 'lucide:file-text',
  'mdi:history': 'lucide:history',
  'mdi:image-plus': 'lucide:image-plus',
  'mdi:pencil': 'lucide:pencil',
  'mdi:star-outline': 'lucide:star',
  'mdi:sync': 'lucide:refresh-cw'
};

/**
 * Icons are named by text ("lucide:send"). Whatever module writes such a name gets the drawing bundled
 * along with it, so a page loads the icons it can show and no others. An unknown name fails the build.
 */
export function icons(): Plugin {
  return {
    name: 'velmora-icons',
    enforce: 'post',
    resolveId: (id) => (id.startsWith(virtualPrefix) ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith(`\0${virtualPrefix}`)) return;
      const name = id.slice(virtualPrefix.length + 1);
      return `import { registerIcon } from '#components/icons.ts';
registerIcon(${JSON.stringify(name)}, ${JSON.stringify(drawing(name))});`;
    },
    transform(code, id) {
      if (!id.includes('/interface/') || id.includes('/node_modules/')) return;
      const names = new Set(
        [...code.matchAll(/(['"`])((?:lucide|mdi):[a-z0-9-]+)\1/g)].map((match) => match[2])
      );
      if (names.size === 0) return;
      const imports = [...names].map((name) => `import '${virtualPrefix}${name}';`).join('');
      return { code: `${code}\n${imports}`, map: null };
    }
  };
}

function drawing(name: string) {
  const [setName = '', iconName = ''] = (outlines[name] ?? name).split(':');
  const set =
    sets.get(setName) ??
    (JSON.parse(readFileSync(require.resolve(`@iconify-json/${setName}/icons.json`), 'utf8')) as IconSet);
  sets.set(setName, set);
  const icon = set.icons[iconName] ?? set.icons[set.aliases?.[iconName]?.parent ?? ''];
  if (!icon) throw new Error(`There is no icon "${name}"`);
  return icon.body;
}
