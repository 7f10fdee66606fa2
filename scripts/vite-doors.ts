import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/**
 * `(await import('#features/drive/index.ts')).DriveRail` loads that part and not the whole feature: the built
 * page imports the file that stands behind the name. Loading the door itself would tie all that it opens to
 * every page that needs something of the feature.
 */
export function doors(): Plugin {
  return {
    name: 'velmora-doors',
    enforce: 'post',
    apply: 'build',
    transform(code, id) {
      if (!id.includes('/interface/') || id.includes('/node_modules/')) return;
      const changed = code.replace(partOfFeature, (whole, feature: string, name: string) => {
        const part = partBehind(feature, name);
        return part ? `(await import('#features/${feature}/${part.file}')).${part.name}` : whole;
      });
      return changed === code ? undefined : { code: changed, map: null };
    }
  };
}

const partOfFeature = /\(await import\(['"`]#features\/([\w-]+)\/index\.ts['"`]\)\)\.(\w+)/g;

function partBehind(feature: string, wanted: string) {
  const door = readFileSync(join(import.meta.dirname, `../interface/features/${feature}/index.ts`), 'utf8');
  for (const [, names = '', file] of door.matchAll(/export \{([^}]*)\} from '\.\/([^']+)'/g)) {
    for (const entry of names.split(',')) {
      const [name, given = name] = entry.trim().split(' as ');
      if (given === wanted) return { file, name };
    }
  }
}
