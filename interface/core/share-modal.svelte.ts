/** What a link can lead to: a file of the drive, an archived document or an invoice. */
export type ShareItemType = 'node' | 'document' | 'invoice';
export type ShareableItem = {
  id?: string | number | null;
  name?: string;
  isDir?: boolean;
  mime_type?: string | null;
};
export type ShareTab = 'link' | 'email';

const closed = {
  isOpen: false,
  item: null as ShareableItem | null,
  itemType: null as ShareItemType | null,
  activeTab: 'link' as ShareTab,
  loading: false
};

/** The dialog that shares one item outwards. Any screen can open it; the shell shows it. */
class ShareModalStore {
  #state = $state.raw(closed);

  get state() {
    return this.#state;
  }

  open = (item: ShareableItem, itemType: ShareItemType = 'node') =>
    (this.#state = { ...closed, isOpen: true, item, itemType });
  close = () => (this.#state = closed);
  setTab = (activeTab: ShareTab) => (this.#state = { ...this.#state, activeTab });
  setLoading = (loading: boolean) => (this.#state = { ...this.#state, loading });
}

export const shareModalStore = new ShareModalStore();
