/** Comments and the like; tags, with the stroke of an end, their name, and the stroke of those without content. */
const tags =
  /<!--[\s\S]*?-->|<!\[CDATA\[[\s\S]*?\]\]>|<[?!][^>]*>|<(\/?)([^\s<>/]*)(?:[^"'<>]|"[^"<]*"|'[^'<]*')*?(\/?)>|</g;

/**
 * Refuses a part of an office file that breaks off, or whose tags don't match. What opens it would show only what it
 * understands, and once that is saved all else is lost.
 */
export function requireWhole(xml: string) {
  const open: string[] = [];
  let isWhole = false;
  for (const [tag, end, name, isEmpty] of xml.matchAll(tags)) {
    if (/^<[?!]/.test(tag)) continue;
    const isBroken = !name || (end && open.pop() !== name);
    if (isBroken) throw new Error(`The file is damaged at "${tag}"`);
    if (!end && !isEmpty) open.push(name);
    isWhole = open.length === 0;
  }
  if (!isWhole) throw new Error('The file is damaged: its end is missing');
}
