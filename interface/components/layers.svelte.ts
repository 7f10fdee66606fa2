/** What lies over the page and takes the keyboard, the lowest first; each is drawn ten steps above the one before. */
class Layers {
  #open = $state.raw<{ layer: symbol; level: number }[]>([]);

  get top() {
    return this.#open.at(-1)?.layer;
  }

  has = (layer: symbol) => this.#open.some((open) => open.layer === layer);

  /** Answers the layer's height and how to take it away. */
  add(layer: symbol) {
    const level = (this.#open.at(-1)?.level ?? -1) + 1;
    this.#open = [...this.#open, { layer, level }];
    return { level, remove: () => void (this.#open = this.#open.filter((open) => open.layer !== layer)) };
  }
}

export const layers = new Layers();

export const zIndexOf = (level: number, step = 0) => `calc(var(--z-dialog) + ${level * 10 + step})`;
