import type { Plugin } from 'vite';

const copying =
  /(incrementStateSeq\(\),\w+\(\w+\);)let (\w+)=\w+\.current\?\.getDocument\(\);\2&&\w+\.current\?\.\(\2\);/;

/** A picture that is wider than its line goes into the next one, even if there is nothing else in the line. */
const breaking = /(\w+)\.width\+(\w+)>\1\.availableWidth\+\w+&&\w+\(\w+,0\);let \w+=\2>0&&/;

/**
 * At each typed letter the Word editor copies the whole document for a history and a comments' list of its own, neither
 * of which is used here. In 200 pages that takes half a second, and saving waits until all letters are through.
 * Pictures as wide as the text, or a little wider, it draws over the words above them: their line counts as empty.
 */
export function mendedWordEditor(): Plugin {
  return {
    name: 'velmora-word-editor',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    transform: {
      filter: { id: /@eigenpal\/docx-editor-(react\/dist\/index|core\/dist\/chunk-\w+)\.mjs$/ },
      handler(code, id) {
        const isEditor = id.endsWith('index.mjs');
        if (!isEditor && !code.includes('maxImageHeightPx')) return;
        const [fault, mended] = isEditor ? [copying, '$1'] : [breaking, '$1.width>0&&$&'];
        if (!fault.test(code))
          this.error('The Word editor copies its document, or breaks its lines, in another way now');
        return { code: code.replace(fault, mended), map: null };
      }
    }
  };
}
