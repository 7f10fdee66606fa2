import type { Plugin } from 'vite';

const copying =
  /(incrementStateSeq\(\),\w+\(\w+\);)let (\w+)=\w+\.current\?\.getDocument\(\);\2&&\w+\.current\?\.\(\2\);/;

/**
 * At each typed letter the Word editor copies the whole document for a history and a comments' list of its own, neither
 * of which is used here. In 200 pages that takes half a second, and saving waits until all letters are through.
 */
export function wordEditorWithoutCopies(): Plugin {
  return {
    name: 'velmora-word-editor',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    transform: {
      filter: { id: /@eigenpal\/docx-editor-react\/dist\/index\.mjs$/ },
      handler(code) {
        if (!copying.test(code)) this.error('The Word editor copies its document in another way now');
        return { code: code.replace(copying, '$1'), map: null };
      }
    }
  };
}
