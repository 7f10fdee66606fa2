import type { Paper } from './paper.ts';
import type { Piece, Placed } from './pieces.ts';

type Frame = {
  left: number;
  right: number;
  /** Of the first page, and of those after it. */
  tops: [number, number];
  bottom: number;
  /** Stands on top of each further page. */
  continued: Piece;
  paint: (isFirst: boolean) => void;
};

/** Places one piece below the other and begins a new page where the next one doesn't fit. */
export class Pages {
  readonly paper: Paper;
  readonly width: number;
  readonly #frame: Frame;
  #y: number;

  constructor(paper: Paper, frame: Frame) {
    this.paper = paper;
    this.#frame = frame;
    this.width = paper.width - frame.left - frame.right;
    this.#y = frame.tops[0];
    frame.paint(true);
  }

  get room() {
    return this.paper.height - this.#frame.bottom - this.#y;
  }

  #turn() {
    this.paper.turn();
    this.#frame.paint(false);
    this.#y = this.#frame.tops[1];
    this.#draw(this.#frame.continued(this.paper, this.width));
  }

  #draw(placed: Placed) {
    placed.draw(this.#frame.left, this.#y);
    this.#y += placed.height;
  }

  place(piece: Piece, gap = 0) {
    const placed = piece(this.paper, this.width);
    if (placed.height === 0) return;
    const space = gap * this.paper.scale;
    if (placed.height + space > this.room) this.#turn();
    else this.#y += space;
    this.#draw(placed);
  }

  /**
   * The head is repeated on each page. Sums or signatures alone on a page look lost, so the last row moves on
   * together with all that follows the table; with the sums alone where remarks make that long.
   */
  placeTable(
    { head, rows }: { head: Placed; rows: Iterable<Placed> },
    tail: { sums: number; all: number },
    gap: number
  ) {
    // One by one, so that a long table can be laid out while it is drawn.
    const waiting = rows[Symbol.iterator]();
    let next = waiting.next();
    this.#y += gap * this.paper.scale;
    if (head.height + (next.done ? 0 : next.value.height) > this.room) this.#turn();
    this.#draw(head);
    for (let isOnly = true; !next.done; isOnly = false) {
      const row = next.value;
      next = waiting.next();
      const isLast = next.done && !isOnly;
      const kept = !isLast ? 0 : tail.all < this.paper.height / 2 ? tail.all : tail.sums;
      if (row.height + kept > this.room) {
        this.#turn();
        this.#draw(head);
      }
      this.#draw(row);
    }
  }
}
