import type { Versions } from './versions.ts';

type Blocks = {
  xml: string;
  /** Where each block of the body begins, and at last where the body ends. */
  starts: number[];
};
type Stretch = {
  /** All three versions with nothing in their body but the blocks around the edits. */
  versions: Versions<string>;
  /** Puts the edited stretch back into the whole original. */
  complete(merged: string): string;
};

/** So many unchanged blocks on each side show how the editor writes the formats around an edit. */
const around = 12;

/**
 * Reading all paragraphs of a long document takes seconds, and most edits touch a few of them. Answers the stretch of
 * the text in which all edits lie, where it can be told apart in the original too.
 */
export function findEditedStretch(versions: Versions<string>): Stretch | undefined {
  const { original, opened } = versions;
  const [own, shown, edited] = [original, opened, versions.edited].map(readBlocks);
  if (!own || !shown || !edited) return;
  const [count, editedCount] = [shown.starts.length - 1, edited.starts.length - 1];
  const most = Math.min(count, editedCount);
  let before = 0;
  while (before < most && isSameBlock(shown, before, edited, before)) before += 1;
  let behind = 0;
  while (behind < most - before && isSameBlock(shown, count - 1 - behind, edited, editedCount - 1 - behind))
    behind += 1;

  const placeOf = (id: string) => {
    const at = original.indexOf(`w14:paraId="${id}"`);
    return at < 0 ? -1 : own.starts.findLastIndex((start) => start <= at);
  };
  /** Text boxes and what the editor adds have no place of their own: they belong to the block beside them. */
  const hasPlace = (block: number) => idsIn(textOf(shown, block)).some((id) => placeOf(id) >= 0);
  let from = Math.max(0, before - around);
  while (from > 0 && !hasPlace(from)) from -= 1;
  let rest = Math.max(0, behind - around);
  while (rest > 0 && !hasPlace(count - 1 - rest)) rest -= 1;
  const to = count - rest;
  if (to - from > count / 2) return;

  const ids = new Set(idsIn(textOf(shown, from, to)));
  const places = [...ids].map(placeOf).filter((place) => place >= 0);
  const ownFrom = from === 0 ? 0 : Math.min(...places);
  const ownTo = rest === 0 ? own.starts.length - 1 : Math.max(...places) + 1;
  // A content control of the original may reach beyond the stretch.
  const isApart = idsIn(textOf(own, ownFrom, ownTo)).every(
    (id) => ids.has(id) || !opened.includes(`w14:paraId="${id}"`)
  );
  if (!isApart) return;
  return {
    versions: {
      original: cut(own, ownFrom, ownTo),
      opened: cut(shown, from, to),
      edited: cut(edited, from, editedCount - rest)
    },
    complete(merged) {
      const { xml, starts } = readBlocks(merged)!;
      return (
        original.slice(0, own.starts[ownFrom]) +
        xml.slice(starts[0], starts.at(-1)) +
        original.slice(own.starts[ownTo])
      );
    }
  };
}

const tags =
  /<(?:!--[\s\S]*?--|!\[CDATA\[[\s\S]*?\]\]|\?[\s\S]*?\?|\/[^>]*|[^\s>"'/!?](?:[^>"']|"[^"]*"|'[^']*')*)>/g;

function readBlocks(xml: string): Blocks | undefined {
  const body = /<w:body(?:\s[^>]*)?>/.exec(xml);
  if (!body) return;
  const starts = [body.index + body[0].length];
  let depth = 0;
  tags.lastIndex = starts[0]!;
  for (let tag; (tag = tags.exec(xml));) {
    const kind = xml[tag.index + 1];
    if (kind === '!' || kind === '?') continue;
    if (kind === '/') depth -= 1;
    else if (xml[tags.lastIndex - 2] !== '/') depth += 1;
    if (depth < 0) return { xml, starts: [...starts.slice(0, -1), tag.index] };
    if (depth === 0) starts.push(tags.lastIndex);
  }
}

const textOf = ({ xml, starts }: Blocks, from: number, to = from + 1) => xml.slice(starts[from], starts[to]);
const cut = (blocks: Blocks, from: number, to: number) =>
  blocks.xml.slice(0, blocks.starts[0]) + textOf(blocks, from, to) + blocks.xml.slice(blocks.starts.at(-1));
const idsIn = (xml: string) => Array.from(xml.matchAll(/w14:paraId="([^"]+)"/g), ([, id]) => id!);

/**
 * The editor may number its drawings anew at each saving. All else of them counts: what it can't draw, such as a chart,
 * is told by its description alone, and a shape by its number.
 */
const withoutNumbers = (xml: string) =>
  xml.replace(/<(?:wp:docPr|pic:cNvPr)[^>]*>/g, (drawing) =>
    drawing.includes(' name="Shape ') ? drawing : drawing.replace(/ id="[^"]*"/, '')
  );
function isSameBlock(shown: Blocks, at: number, edited: Blocks, editedAt: number) {
  const [one, other] = [textOf(shown, at), textOf(edited, editedAt)];
  return one === other || withoutNumbers(one) === withoutNumbers(other);
}
