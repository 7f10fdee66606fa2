import type { Plugin } from 'vite';

/**
 * The page takes addresses and types from the contract; its schemas are the service's business.
 * Without them the page neither loads the schema library nor carries hundreds of schemas.
 */
export function contractWithoutSchemas(): Plugin {
  return {
    name: 'velmora-contract',
    enforce: 'pre',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    resolveId: (id) => (id === 'typebox' ? '\0no-schemas' : undefined),
    load: (id) =>
      id === '\0no-schemas'
        ? `const nothing = new Proxy({}, { get: (target, name) => typeof name === 'string' && name !== 'then' ? () => ({ properties: nothing }) : undefined });
export default nothing;`
        : undefined
  };
}
