import { tick } from 'svelte';

/**
 * Runs what a button in a row does. Where that takes the button away, with its row or alone, the focus goes on to the
 * one in the next row, and not to nothing.
 */
export async function thenNextRow({ currentTarget: button }: MouseEvent, deed: () => Promise<unknown>) {
  const cell = (button as HTMLElement).closest('td');
  const [row, table] = [cell?.closest('tr'), cell?.closest('table')];
  const place = row?.rowIndex ?? 0;
  await deed();
  await tick();
  if (!cell || !row || !table || document.activeElement !== document.body) return;
  const rows = [...table.rows];
  const next = row.isConnected ? row.rowIndex + 1 : place;
  const buttons = [...rows.slice(next), ...rows.slice(0, next).reverse()].map((other) =>
    other.cells[cell.cellIndex]?.querySelector<HTMLElement>('button:enabled')
  );
  buttons.find(Boolean)?.focus();
}
