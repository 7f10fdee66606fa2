import { isAnnex } from './facts.ts';
import { layOutPaper, type ReadPaper } from './paper.ts';
import type { PlaceIndex } from './place-index.ts';
import { findIn } from './places.ts';
import { readFields } from './read-values.ts';
import { recogniseType } from './recognise.ts';
import type { PaperType } from './types.ts';

/** The values that a paper of this type prints, with their places. */
export const readValues = (document: ReadPaper, type: PaperType) => readFields(layOutPaper(document), type);

/** Which places a paper speaks of, and which it names that aren't there yet. */
export const findPlaces = (document: ReadPaper, index: PlaceIndex, type?: PaperType) =>
  findIn(layOutPaper(document), index, type);

/**
 * All of it in one pass. `paperTypes` and `placeIndex` are made once for many papers. Where a person has said what the
 * paper is, its values are read as those of that type.
 */
export function readPaper(
  document: ReadPaper,
  types: readonly PaperType[],
  index: PlaceIndex,
  decidedType?: string
) {
  const paper = layOutPaper(document);
  const decided = types.find(({ key }) => key === decidedType);
  const recognised =
    decidedType === undefined ? recogniseType(paper, types) : decided && { type: decided, confidence: 1 };
  return {
    /** Undefined for a paper that proves nothing. */
    type: recognised && {
      key: recognised.type.key,
      isOwn: recognised.type.isOwn,
      confidence: recognised.confidence
    },
    values: recognised ? readFields(paper, recognised.type) : [],
    isAnnex: isAnnex(paper),
    ...findIn(paper, index, recognised?.type)
  };
}
