import { writeFileSync } from 'node:fs';
import type { Plugin } from 'vite';

/** A folder of ours or a package within the code that the company's home loads. */
export type HomePart = { name: string; bytes: number; importedBy: string[] };

export const homePartsFile = 'node_modules/.velmora-home-parts.json';

/** Notes what the home's code consists of, so that the bench can say which import has made it heavy. */
export function weight(chunkNames: string[]): Plugin {
  return {
    name: 'velmora-weight',
    apply: 'build',
    applyToEnvironment: ({ name }) => name === 'client',
    generateBundle(_, bundle) {
      const parts = new Map<string, HomePart>();
      for (const chunk of Object.values(bundle)) {
        if (chunk.type !== 'chunk' || !chunkNames.includes(chunk.name)) continue;
        for (const [id, { renderedLength }] of Object.entries(chunk.modules)) {
          const name = partOf(id);
          const part = parts.get(name) ?? { name, bytes: 0, importedBy: [] };
          const importersOf = (module: string) => this.getModuleInfo(module)?.importers ?? [];
          part.bytes += renderedLength;
          part.importedBy.push(
            ...importersOf(id)
              // A feature's door only passes on.
              .flatMap((importer) => (importer.endsWith('/index.ts') ? importersOf(importer) : importer))
              .filter((importer) => importer in chunk.modules && partOf(importer) !== name)
              .map((importer) => importer.replace(projectFolder, ''))
          );
          parts.set(name, part);
        }
      }
      const heaviest = [...parts.values()].sort((a, b) => b.bytes - a.bytes);
      writeFileSync(homePartsFile, JSON.stringify(heaviest));
    }
  };
}

const projectFolder = `${process.cwd()}/`;

const partOf = (id: string) =>
  /.*node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1] ??
  /interface\/(features\/[^/]+|[^/]+)/.exec(id)?.[1] ??
  id.replace(projectFolder, '').split('/')[0]!;
