import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { sveltekit } from '@sveltejs/kit/vite';

type Policy = NonNullable<NonNullable<Parameters<typeof sveltekit>[0]>['csp']>['directives'];

/** The desktop's page is another origin than its service. */
const localService = ['http://localhost:*', 'http://127.0.0.1:*'] as const;
const localSockets = ['ws://localhost:*', 'ws://127.0.0.1:*'] as const;

/**
 * What the page may load. `serviceOrigins` are the hosted service's, where the deployment has one,
 * `otherOrigins` those that the page speaks to besides, such as public registers.
 * The framework adds its own start script's hash; the theme script of app.html is hashed here,
 * so that editing it can't lock the page out.
 */
export function contentSecurityPolicy(serviceOrigins: string[], otherOrigins: string[]): Policy {
  const service = serviceOrigins as `https://${string}.${string}`[];
  const others = otherOrigins as typeof service;
  return {
    'default-src': ['self', 'app:'],
    'base-uri': ['none'],
    'form-action': ['none'],
    'object-src': ['none'],
    'frame-src': [
      'self',
      'app:',
      'blob:',
      'https://accounts.google.com',
      'https://appleid.apple.com',
      // The help's video tutorial.
      'https://www.youtube.com'
    ],
    'worker-src': ['self', 'app:', 'blob:'],
    'connect-src': [
      'self',
      'app:',
      ...service,
      ...others,
      'https://accounts.google.com',
      'https://appleid.apple.com',
      ...localService,
      ...localSockets
    ],
    'font-src': ['self', 'app:', 'data:'],
    'img-src': ['self', 'app:', 'data:', 'blob:', 'https:', ...localService],
    'media-src': ['self', 'app:', 'blob:', ...service],
    'script-src': [
      'self',
      'app:',
      'blob:',
      'wasm-unsafe-eval',
      'https://accounts.google.com',
      'https://appleid.cdn-apple.com',
      ...inlineScriptHashes()
    ],
    'style-src': ['self', 'app:', 'unsafe-inline', 'https://accounts.google.com']
  };
}

function inlineScriptHashes() {
  const page = readFileSync(new URL('../interface/app.html', import.meta.url), 'utf8');
  const inline = [...page.matchAll(/<script>([\s\S]*?)<\/script>/g)].map((match) => match[1] ?? '');
  return inline.map((script) => `sha256-${createHash('sha256').update(script).digest('base64')}` as const);
}
