export const pdfEngineFile = () =>
  new URL('../../node_modules/@embedpdf/pdfium/dist/pdfium.wasm', import.meta.url).href;

let coming: Promise<unknown> | undefined;

/** Leaves the engine's large part in the browser's cache, where its worker finds it. */
export const fetchPdfEngineFile = (priority?: RequestPriority) =>
  (coming ??= fetch(pdfEngineFile(), { priority })
    .then((answer) => answer.arrayBuffer())
    .then(
      () => {},
      () => (coming = undefined)
    ));
