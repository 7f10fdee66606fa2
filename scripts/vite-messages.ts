import type { Plugin } from 'vite';
import { entranceAreas, messagesFolder, prepareMessages, type Locale } from './messages.ts';

const prefix = 'virtual:messages/';

/** Gives the page its catalogues, {key: text} a language and part, and refuses to build with a text missing. */
export function messages(): Plugin {
  let texts: ReturnType<typeof prepareMessages>;
  return {
    name: 'velmora-messages',
    buildStart() {
      texts = prepareMessages();
    },
    resolveId: (id) => (id.startsWith(prefix) ? `\0${id}` : undefined),
    load(id) {
      if (!id.startsWith(`\0${prefix}`)) return;
      const [locale, part] = id.slice(prefix.length + 1).split('/') as [Locale, 'entrance' | 'workspace'];
      const isOfPart = (key: string) =>
        entranceAreas.includes(key.split('.')[0] ?? '') === (part === 'entrance');
      const entries = [...texts].filter(([key]) => isOfPart(key)).map(([key, text]) => [key, text[locale]]);
      const catalogue = Object.fromEntries(entries) as Record<string, string>;
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(catalogue))});`;
    },
    hotUpdate({ file }) {
      if (!file.startsWith(messagesFolder) || !file.endsWith('.json')) return;
      texts = prepareMessages();
      for (const module of this.environment.moduleGraph.idToModuleMap.values()) {
        if (module.id?.startsWith(`\0${prefix}`)) this.environment.moduleGraph.invalidateModule(module);
      }
      this.environment.hot.send({ type: 'full-reload' });
      return [];
    }
  };
}
