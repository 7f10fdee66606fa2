/** What the page itself can't draw: charts and diagrams. Older formats it can't even read. */
export async function needsPages(file: Blob) {
  const head = new TextDecoder('latin1').decode(await file.slice(0, 4).arrayBuffer());
  // The names of what a package holds stand at its end.
  const names = new TextDecoder('latin1').decode(await file.slice(-262_144).arrayBuffer());
  return {
    isDocx: head.startsWith('PK') && names.includes('word/document.xml'),
    hasMore: /word\/(charts|diagrams)\//.test(names)
  };
}
