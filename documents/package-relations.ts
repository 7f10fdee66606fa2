import { strFromU8, strToU8 } from 'fflate';
import { attributeOf } from './sheets/sheet-xml.ts';

/** The parts of an office file by their names. */
export type Parts = Record<string, Uint8Array>;

/** Where it stands what a part leads to. */
export const relationsPath = (part: string) => part.replace(/([^/]+)$/, '_rels/$1.rels');

export function resolveTarget(part: string, target: string) {
  if (target.startsWith('/')) return target.slice(1);
  const path = part.split('/').slice(0, -1);
  for (const step of target.split('/')) {
    if (step === '..') path.pop();
    else if (step !== '.') path.push(step);
  }
  return path.join('/');
}

const relation = /<Relationship\b[^>]*?(?:\/>|>\s*<\/Relationship>)/g;
const typeOfPart = /<Override\b[^>]*?(?:\/>|>\s*<\/Override>)/g;
const read = (parts: Parts, part: string) => (parts[part] ? strFromU8(parts[part]) : '');

/**
 * What the user has deleted must not stay inside unseen, such as a picture or the figures of a chart. Parts to which
 * nothing has led before stay.
 */
export function dropDeleted(parts: Parts, before: Parts, main: string) {
  for (const part of Object.keys(before)) if (parts[part]) dropUnusedRelations(parts, before, part);
  const left = reachable(parts, main);
  for (const part of reachable(before, main)) {
    if (left.has(part)) continue;
    delete parts[part];
    delete parts[relationsPath(part)];
  }
  const isGone = (part: string) => before[part] !== undefined && parts[part] === undefined;
  if (!Object.keys(before).some(isGone)) return;
  const types = read(parts, '[Content_Types].xml').replace(typeOfPart, (tag) =>
    isGone(attributeOf(tag, 'PartName')?.slice(1) ?? '') ? '' : tag
  );
  parts['[Content_Types].xml'] = strToU8(types);
}

/** A part names its relations by their ids. Some, such as the one to the styles, it never names. */
function dropUnusedRelations(parts: Parts, before: Parts, part: string) {
  const path = relationsPath(part);
  if (parts[part] === before[part] || !parts[path]) return;
  const was = read(before, part);
  const is = read(parts, part);
  const list = read(parts, path);
  const used = list.replace(relation, (tag) => {
    const id = `="${attributeOf(tag, 'Id')}"`;
    return was.includes(id) && !is.includes(id) ? '' : tag;
  });
  if (used !== list) parts[path] = strToU8(used);
}

function reachable(parts: Parts, main: string) {
  const found = new Set([main]);
  // What is added while this runs has its turn, too.
  for (const part of found) {
    for (const [tag] of read(parts, relationsPath(part)).matchAll(relation)) {
      const target = attributeOf(tag, 'Target');
      if (target && !tag.includes('"External"')) found.add(resolveTarget(part, target));
    }
  }
  return found;
}
