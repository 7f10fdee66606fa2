/** One element a line, for reading. Texts stay as they are written. */
export function indentXml(xml: string) {
  let depth = 0;
  return xml
    .split(/(?<=>)\s*(?=<)/)
    .map((line) => {
      if (line.startsWith('</')) depth -= 1;
      const indented = '  '.repeat(Math.max(0, depth)) + line;
      // An element that isn't closed on its own line holds the next ones.
      if (/^<[^!?/]/.test(line) && !line.endsWith('/>') && !line.includes('</')) depth += 1;
      return indented;
    })
    .join('\n');
}
