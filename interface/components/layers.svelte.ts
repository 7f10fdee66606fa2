/** What lies over the page and takes the keyboard, the lowest first; each is drawn ten steps above the one before. */
class Layers {
  #open = $state.raw<{ layer: symbol; level: number }[]>([]);
  /** The same, for changes: where an effect ends, states still read as before it, without what opened meanwhile. */
  #latest = this.#open;

  get top() {
    return this.#open.at(-1)?.layer;
  }

  has = (layer: symbol) => this.#open.some((open) => open.layer === layer);

  get #height() {
    return this.#latest.at(-1)?.level ?? -1;
  }

  /** Where something floats that opens now, such as a menu: a dialog that a key opens meanwhile lies above it. */
  zIndexForMenu = () => zIndexOf(this.#height, 5);

  /** Answers the layer's height and how to take it away. */
  add(layer: symbol) {
    const level = this.#height + 1;
    this.#open = this.#latest = [...this.#latest, { layer, level }];
    const remove = () => {
      this.#open = this.#latest = this.#latest.filter((open) => open.layer !== layer);
    };
    return { level, remove };
  }
}

export const layers = new Layers();

export const zIndexOf = (level: number, step = 0) => `calc(var(--z-dialog) + ${level * 10 + step})`;
