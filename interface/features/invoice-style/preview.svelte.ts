import type { InvoiceStyle } from '#domain/invoice-style.ts';

const quietTime = 550;
const leastWidth = 280;
const sharpest = 2;

type Build = (style: InvoiceStyle) => Promise<Uint8Array>;

/** The sample invoice in the style that is being edited: built when the user pauses, and only the newest counts. */
export class StylePreview {
  pdf = $state.raw<Uint8Array>();
  isPending = $state(false);
  hasFailed = $state(false);
  zoom = $state(1);

  readonly #build: Build;
  #sequence = 0;
  #timer?: ReturnType<typeof setTimeout>;

  constructor(build: Build) {
    this.#build = build;
  }

  /** The first one is shown at once. */
  change(style: InvoiceStyle) {
    const sequence = (this.#sequence += 1);
    this.isPending = true;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#rebuild(style, sequence), sequence === 1 ? 0 : quietTime);
  }

  async #rebuild(style: InvoiceStyle, sequence: number) {
    const isNewest = () => sequence === this.#sequence;
    try {
      const pdf = await this.#build(style);
      if (!isNewest()) return;
      this.pdf = pdf;
      this.hasFailed = false;
    } catch (error) {
      if (!isNewest()) return;
      console.error('Preview build error:', error);
      this.hasFailed = true;
    } finally {
      if (isNewest()) this.isPending = false;
    }
  }

  stop() {
    this.#sequence += 1;
    clearTimeout(this.#timer);
  }
}

/** How large a page is drawn in the room that there is for it. */
export function measurePreview(room: number, pageWidth: number, zoom: number, devicePixelRatio: number) {
  return {
    scale: (Math.max(leastWidth, room) / pageWidth) * zoom,
    ratio: Math.min(sharpest, devicePixelRatio)
  };
}
