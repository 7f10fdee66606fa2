export type IconName = `lucide:${string}` | `mdi:${string}`;

/** Not looked at yet. */
const registered = new Map<string, string>();
const drawings = new Map<string, Element>();

/** Called by the bundler for every icon name that a loaded module holds. */
export function registerIcon(name: string, drawing: string) {
  registered.set(name, drawing);
}

/** Fills the picture of an icon. A page has hundreds of them, and copies are quicker than reading each anew. */
export const draw = (name: string) => (svg: SVGElement) => {
  if (!drawings.has(name)) readDrawings();
  svg.replaceChildren(...(drawings.get(name)?.cloneNode(true).childNodes ?? []));
};

/** All that came since the last time are read at once. */
function readDrawings() {
  const sheet = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  sheet.innerHTML = [...registered.values()].map((drawing) => `<g>${drawing}</g>`).join('');
  for (const [index, name] of [...registered.keys()].entries()) drawings.set(name, sheet.children[index]!);
  registered.clear();
}
