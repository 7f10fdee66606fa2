import { minifySync, type Plugin } from 'vite';

const workerCode =
  /(?<=new Blob\(\s*\[)(?:`[^`]*`|'(?:[^'\\\n]|\\.)*')(?=\], \{ type: "application\/javascript")/g;

/** The PDF engine carries the code of its workers as texts, which nobody else makes smaller. */
export function smallPdfEngine(): Plugin {
  return {
    name: 'velmora-pdf-engine',
    applyToEnvironment: (environment) => environment.name === 'client' && !process.env.VITEST,
    transform: {
      filter: { id: /@embedpdf\/engines\/dist\/lib\/pdfium\/web\/worker-engine\.js$/ },
      handler(code) {
        if (!workerCode.test(code)) this.error('The PDF engine keeps its workers in another way now');
        const small = code.replace(workerCode, (text) => {
          const read = new Function(`return ${text}`) as () => string;
          return JSON.stringify(minifySync('worker.js', read(), { module: true }).code);
        });
        return { code: small, map: null };
      }
    }
  };
}
