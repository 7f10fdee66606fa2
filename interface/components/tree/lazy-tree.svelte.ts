import { SvelteMap } from 'svelte/reactivity';

type Branch<Node> = {
  isOpen: boolean;
  isLoading: boolean;
  hasFailed: boolean;
  /** None before they were loaded. */
  children?: Node[];
};

type Declaration<Node> = {
  /** Asks for the children of a node, or for the top level. */
  load: (node: Node | undefined, signal: AbortSignal) => Promise<Node[]>;
};

const closed: Branch<never> = { isOpen: false, isLoading: false, hasFailed: false };
/** The key of what has no parent. */
const top = '';

/**
 * A tree whose levels are loaded when they are opened. A level that fails leaves the others usable.
 *
 *     const folders = new LazyTree<Folder>({ load: (folder, signal) => … });
 *     <Tree tree={folders} … />
 */
export class LazyTree<Node extends { id: string | number }> {
  readonly #branches = new SvelteMap<string, Branch<Node>>();
  readonly #declaration: Declaration<Node>;
  /** What is on its way, by level, and whether somebody has asked again since: the answer may be too old. */
  readonly #loads = new Map<string, { end: Promise<void>; isOutdated?: true }>();
  /** Ends with the tree that it was made for: late answers belong to no other. */
  #life = new AbortController();

  constructor(declaration: Declaration<Node>) {
    this.#declaration = declaration;
  }

  /** The nodes in sight, from top to bottom. */
  readonly shown = $derived.by(() => {
    const nodes: Node[] = [];
    const collect = (parent?: Node) => {
      for (const node of this.branchOf(parent).children ?? []) {
        nodes.push(node);
        if (this.branchOf(node).isOpen) collect(node);
      }
    };
    collect();
    return nodes;
  });

  branchOf(node: Node | undefined): Branch<Node> {
    return this.#branches.get(keyOf(node)) ?? closed;
  }

  /** Forgets all and loads the top level, for instance of another drive. */
  restart() {
    this.stop();
    this.#life = new AbortController();
    this.#branches.clear();
    this.#loads.clear();
    return this.load();
  }

  stop() {
    this.#life.abort();
  }

  async open(node: Node) {
    this.#change(node, { isOpen: true });
    if (!this.branchOf(node).children) await (this.#loads.get(keyOf(node))?.end ?? this.load(node));
  }

  close(node: Node) {
    this.#change(node, { isOpen: false });
  }

  toggle(node: Node) {
    if (this.branchOf(node).isOpen) this.close(node);
    else void this.open(node);
  }

  /** Opens the way to a node, given the ids from the top down to it; some are known there by another id than here. */
  async reveal(path: Node['id'][], idOf = ({ id }: Node) => id) {
    let parent: Node | undefined;
    for (const id of path) {
      parent = this.branchOf(parent).children?.find((node) => String(idOf(node)) === String(id));
      if (!parent) return;
      await this.open(parent);
    }
  }

  /** From the top down to a node that is in sight. */
  wayTo(node: Node, from?: Node): Node[] {
    for (const child of this.branchOf(from).children ?? []) {
      if (child.id === node.id) return [child];
      const way = this.wayTo(node, child);
      if (way.length > 0) return [child, ...way];
    }
    return [];
  }

  /** Loads a level, again where it stands already. What is shown stays until the answer comes. */
  load(parent?: Node): Promise<void> {
    const running = this.#loads.get(keyOf(parent));
    if (running) running.isOutdated = true;
    else this.#loads.set(keyOf(parent), { end: this.#ask(parent) });
    return this.#loads.get(keyOf(parent))!.end;
  }

  async #ask(parent?: Node): Promise<void> {
    const { signal } = this.#life;
    this.#change(parent, { isLoading: true, hasFailed: false });
    const answer = await this.#declaration.load(parent, signal).then(
      (children) => ({ children }),
      () => ({ hasFailed: true })
    );
    if (signal.aborted) return;
    this.#change(parent, { ...answer, isLoading: false });
    const { isOutdated } = this.#loads.get(keyOf(parent))!;
    this.#loads.delete(keyOf(parent));
    if (isOutdated) await this.load(parent);
  }

  #change(node: Node | undefined, change: Partial<Branch<Node>>) {
    this.#branches.set(keyOf(node), { ...this.branchOf(node), ...change });
  }
}

const keyOf = (node: { id: string | number } | undefined) => (node ? String(node.id) : top);
