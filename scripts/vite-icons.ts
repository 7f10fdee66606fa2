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
  const [setName = '', iconName = ''] = name.split(':');
  const set =
    sets.get(setName) ??
    (JSON.parse(readFileSync(require.resolve(`@iconify-json/${setName}/icons.json`), 'utf8')) as IconSet);
  sets.set(setName, set);
  const icon = set.icons[iconName] ?? set.icons[set.aliases?.[iconName]?.parent ?? ''];
  if (!icon) throw new Error(`There is no icon "${name}"`);
  return icon.body;
}
