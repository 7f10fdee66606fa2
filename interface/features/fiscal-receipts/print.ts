/** Prints a receipt alone, as it would lie on paper. */
export function printReceipt(receipt: HTMLElement) {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'position: fixed; width: 0; height: 0; border: 0';
  document.body.append(frame);
  const { contentDocument: paper, contentWindow: sheet } = frame;
  if (!paper || !sheet) return frame.remove();
  paper.body.append(paper.importNode(receipt, true));
  paper.body.style.font = '12px/1.4 sans-serif';
  for (const text of paper.querySelectorAll('pre')) text.style.font = '12px/16px monospace';
  for (const image of paper.querySelectorAll('img'))
    image.style.width = image.alt === 'QR' ? '180px' : '100%';
  for (const list of paper.querySelectorAll('ul')) list.style.listStyle = 'none';
  sheet.addEventListener('afterprint', () => frame.remove());
  sheet.print();
}
