import type { Evidence } from '#contract/assurance-documents.ts';

/** What a link to a document says of the place in it that tells a value. */
export const evidenceKeys = ['drivePage', 'driveBoxes', 'driveRevision'];

/** Beyond that an address would grow too long, and nobody could tell the marks apart. */
const mostBoxes = 30;

type Place = Pick<Evidence, 'page_number' | 'bounding_boxes' | 'content_version_id'>;

/** The link opens that version of the file at its page, and marks the place. */
export function appendEvidenceTarget(query: URLSearchParams, evidence: Place | null | undefined) {
  if (!evidence) return;
  const { page_number: page, bounding_boxes: boxes, content_version_id: revision } = evidence;
  if (revision) query.set('driveRevision', revision);
  if (page < 1) return;
  query.set('drivePage', String(page));
  const sides = boxes.slice(0, mostBoxes).map(({ x, y, width, height }) => [x, y, width, height]);
  const written = sides.map((box) => box.map((side) => Number(side.toFixed(4))).join(','));
  if (written.length > 0) query.set('driveBoxes', written.join(';'));
}

/** Reads it back. What somebody has damaged counts as not given. */
export function readEvidenceTarget(query: Pick<URLSearchParams, 'get'>) {
  const page = Number(query.get('drivePage'));
  const boxes = (query.get('driveBoxes') ?? '').split(';').flatMap((box) => {
    const [x, y, width, height, ...rest] = box.split(',').map(Number);
    const isWhole = rest.length === 0 && [x, y, width, height].every(Number.isFinite);
    return isWhole ? [{ x, y, width, height }] : [];
  });
  const revision = query.get('driveRevision')?.trim();
  return {
    evidenceTarget: Number.isInteger(page) && page > 0 ? { page, boxes } : null,
    assuranceContentTarget: revision ? { content_version_id: revision } : null
  };
}
