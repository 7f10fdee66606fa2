import { on } from 'svelte/events';

/**
 * Keeps a list's tools in one row, so that the rows below stay where they are when a document opens beside them.
 * Without room, filters that aren't set show their icons alone; then the last tools wait behind the button `.fold`.
 */
export function keepInOneRow(row: HTMLElement) {
  let frame = 0;
  const request = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => fit(row));
  };

  const sizes = new ResizeObserver(request);
  sizes.observe(row);
  // A filter that is set says its value; ticked rows bring other tools.
  const changes = new MutationObserver(request);
  changes.observe(row, { childList: true, subtree: true, characterData: true, attributeFilter: ['class'] });
  // Words change their width when their font arrives.
  const stopWaiting = on(document.fonts, 'loadingdone', request);
  return () => {
    stopWaiting();
    changes.disconnect();
    sizes.disconnect();
    cancelAnimationFrame(frame);
  };
}

function fit(row: HTMLElement) {
  // The user has opened all of them, in as many rows as they take.
  if (row.matches('.unfolded')) return;
  const tools = [...row.children] as HTMLElement[];
  for (const tool of tools) delete tool.dataset.folded;
  for (const room of ['words', 'icons', 'folded']) {
    row.dataset.tools = room;
    if (!overflows(row)) return;
  }
  const staysInSight = '.fold, .selection, .active, :has(.active, [role=searchbox])';
  fold(row, tools.reverse(), `.sort, ${staysInSight}`);
  // What says how much waits is worth more than the order.
  if (tools.some((tool) => tool.matches('[aria-pressed][data-folded]'))) fold(row, tools, staysInSight);
}

function fold(row: HTMLElement, tools: HTMLElement[], staysInSight: string) {
  for (const tool of tools) delete tool.dataset.folded;
  for (const tool of tools) {
    if (tool.matches(staysInSight)) continue;
    tool.dataset.folded = '';
    if (!overflows(row)) return;
  }
}

function overflows(row: HTMLElement) {
  const end = row.getBoundingClientRect().right - Number.parseFloat(getComputedStyle(row).paddingRight);
  // Half a pixel is rounding.
  return [...row.children].some((tool) => tool.getBoundingClientRect().right > end + 0.5);
}
