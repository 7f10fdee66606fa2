/** Prints a part of the page alone and whole, however much of it the window shows. */
export function printPart(part: HTMLElement) {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position: fixed; width: 0; height: 0; border: 0';
  // A frame has no window until it is in the document, so this comes before `contentWindow` is
  // read.
  document.body.append(frame);
  const window = frame.contentWindow as Window & typeof globalThis;
  const { document: paper } = window;
  // A constructed sheet can be adopted only by the document whose window made it, hence the
  // frame's own constructor.
  const look = new window.CSSStyleSheet();
  const rules = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
  look.replaceSync(`${rules.map(({ cssText }) => cssText).join('\n')}
    html, body { height: auto !important; overflow: visible !important; background: #fff; }
    @page { margin: 15mm; }`);
  paper.adoptedStyleSheets = [look];
  paper.documentElement.lang = document.documentElement.lang;
  paper.body.append(paper.importNode(part, true));
  // Set before printing, since `print` may block until the dialog is closed. Without it each
  // printing would leave a frame behind.
  window.addEventListener('afterprint', () => frame.remove());
  window.print();
}
