import { SvelteSet } from 'svelte/reactivity';

/** Which items of a list are ticked. */
export class Selection<Item extends { id: string }> {
  items = $state.raw<Item[]>([]);
  readonly selectedIds = new SvelteSet<string>();

  readonly count = $derived(this.selectedIds.size);
  readonly isAllSelected = $derived(
    this.items.length > 0 && this.items.every((item) => this.selectedIds.has(item.id))
  );

  toggle(id: string) {
    if (!this.selectedIds.delete(id)) this.selectedIds.add(id);
  }

  toggleAll() {
    const select = !this.isAllSelected;
    this.selectedIds.clear();
    if (select) for (const { id } of this.items) this.selectedIds.add(id);
  }

  clear() {
    this.selectedIds.clear();
  }
}
