import type { Plugin } from 'vite';

/** In a browser axios sends by XMLHttpRequest; its second way, by `fetch`, is never taken and stays out. */
export function axiosWithoutFetch(): Plugin {
  return {
    name: 'velmora-axios',
    enforce: 'pre',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    resolveId: (id, importer) =>
      id === './fetch.js' && importer?.includes('/axios/lib/adapters/') ? '\0no-fetch' : undefined,
    load: (id) => (id === '\0no-fetch' ? 'export const getFetch = undefined;' : undefined)
  };
}
