import { registerHooks } from 'node:module';

// Loaded before the host: what it imports as "electron" is the stand-in from here on.
const standIn = new URL('./electron.ts', import.meta.url).href;

registerHooks({
  resolve: (specifier, context, next) => next(specifier === 'electron' ? standIn : specifier, context)
});
