type Edges = { top: number; bottom: number; left: number; width: number };
type Size = { width: number; height: number };
export type Placement = { left: number; width: number; maxHeight: number; top?: number; bottom?: number };

const margin = 8;
const gap = 4;
const comfortableHeight = 240;
const greatestHeight = 360;

/** Where a floating drop-down lies: under its trigger, or over it when only there is room to read. */
export function placeDropdown(trigger: Edges, viewport: Size): Placement {
  const below = Math.max(0, viewport.height - trigger.bottom - margin - gap);
  const above = Math.max(0, trigger.top - margin - gap);
  const upwards = below < comfortableHeight && above > below;

  const maxHeight = Math.max(0, Math.min(greatestHeight, upwards ? above : below));
  const width = Math.max(0, Math.min(trigger.width, viewport.width - 2 * margin));
  const left = Math.min(Math.max(margin, trigger.left), Math.max(margin, viewport.width - margin - width));
  return {
    left: Math.round(left),
    width: Math.round(width),
    maxHeight: Math.round(maxHeight),
    ...(upwards
      ? { bottom: Math.round(viewport.height - trigger.top + gap) }
      : { top: Math.round(trigger.bottom + gap) })
  };
}
