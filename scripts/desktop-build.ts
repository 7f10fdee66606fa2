import { fileURLToPath } from 'node:url';
import { build } from 'vite';

/** Bundles the host and its preload scripts; a sandboxed preload can't import anything, so each is one file. */
const root = fileURLToPath(new URL('..', import.meta.url));

const bundles = [
  { entry: 'host/main.ts', format: 'es', fileName: 'main.js' },
  { entry: 'bridge/velmora.ts', format: 'cjs', fileName: 'velmora.cjs' },
  { entry: 'bridge/velmora-updater.ts', format: 'cjs', fileName: 'velmora-updater.cjs' }
] as const;

await Promise.all(
  bundles.map(({ entry, format, fileName }) =>
    build({
      root,
      configFile: false,
      publicDir: false,
      logLevel: 'warn',
      define: { 'process.env.VELMORA_API_URL': JSON.stringify(process.env.VELMORA_API_URL ?? '') },
      ssr: { noExternal: true, external: ['electron'] },
      build: {
        ssr: entry,
        target: 'node22',
        outDir: 'host/build',
        emptyOutDir: false,
        minify: false,
        rolldownOptions: {
          external: ['electron'],
          output: {
            format,
            entryFileNames: fileName,
            codeSplitting: false,
            banner: '/* eslint-disable */'
          }
        }
      }
    })
  )
);
