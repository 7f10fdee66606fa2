import type { EvidenceTarget } from '../panel.ts';
import type { EvidenceBox } from '../pdf/view.svelte.ts';

/** The target as a page and its boxes; nothing when it can't be one of this document. */
export function readEvidence(target: EvidenceTarget | null | undefined, totalPages: number) {
  const page = target?.page;
  if (!target || !Number.isInteger(page) || page! < 1 || page! > totalPages) return;
  const boxes = (Array.isArray(target.boxes) ? target.boxes : []).filter(isBox);
  return { page: page!, boxes };
}

function isBox(box: unknown): box is EvidenceBox {
  if (typeof box !== 'object' || box === null) return false;
  const { x, y, width, height } = box as Record<string, unknown>;
  return [x, y, width, height].every((side) => typeof side === 'number' && side >= 0 && side <= 1);
}
