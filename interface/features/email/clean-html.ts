import DOMPurify from 'dompurify';

/** Nobody should type anything into a message. Their words stay. */
const formFields = [
  'form',
  'input',
  'button',
  'select',
  'option',
  'optgroup',
  'textarea',
  'fieldset',
  'legend',
  'label',
  'datalist',
  'output'
];
const moving = ['audio', 'video', 'source', 'track', 'map', 'area', 'dialog'];

/** The frame shares the page's origin so that its height can be read; nothing in it may run or fetch. */
const policy = "default-src 'none'; img-src blob: data:; style-src 'unsafe-inline'";

const ownPicture = /^(cid:|data:image\/)/i;

/**
 * The document in which a message is shown. Its own pictures are named by `data-cid` and get their content later; those
 * from outside would tell the sender who reads him, and wait, named by `data-outside`, until the reader wants them.
 */
export function toFrameDocument(html: string, { dark }: { dark: boolean }) {
  const root = DOMPurify.sanitize(html, {
    USE_PROFILES: { html: true },
    WHOLE_DOCUMENT: true,
    RETURN_DOM: true,
    FORBID_TAGS: [...formFields, ...moving],
    FORBID_ATTR: ['srcset', 'ping', 'background', 'autofocus', 'tabindex', 'contenteditable'],
    ALLOW_DATA_ATTR: false,
    // The last two let through what is no address, such as the width of a column.
    ALLOWED_URI_REGEXP:
      /^(?:https?:|mailto:|cid:|data:image\/(?:png|jpe?g|gif|webp|bmp)[;,]|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i
  });
  if (!root) return '';
  for (const image of root.querySelectorAll('img')) {
    keepShape(image);
    showOnlyOwn(image);
  }
  for (const link of root.querySelectorAll('a[href]')) openOutside(link);
  for (const element of root.querySelectorAll<HTMLElement>('[style]')) {
    element.setAttribute('style', withoutWindow(element.getAttribute('style')!));
    yieldToGuards(element.style);
  }
  for (const style of root.querySelectorAll('style')) style.textContent = withoutWindow(style.textContent);
  const paper = !dark || hasOwnColors(root) ? paperStyle : darkStyle;
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta http-equiv="x-dns-prefetch-control" content="off">
<style>${baseStyle}${dark && paper === paperStyle ? sheetStyle : ''}${paper}</style>${root.querySelector('head')?.innerHTML ?? ''}</head>
${root.querySelector('body')?.outerHTML ?? ''}</html>`;
}

/** A line may be a single point that is drawn 600 wide and 2 high. Where there is less room, both sides shrink. */
function keepShape(image: HTMLImageElement) {
  const [width, height] = ['width', 'height'].map((side) => Number(image.getAttribute(side)));
  if (width && height && !image.style.height) image.style.aspectRatio = `${width} / ${height}`;
}

function showOnlyOwn(image: HTMLImageElement) {
  const source = image.getAttribute('src') ?? '';
  if (!ownPicture.test(source)) {
    image.removeAttribute('src');
    if (isTrackingImage(image, source) && !isSeen(image)) return image.remove();
    if (!/^https?:/i.test(source)) return image.replaceWith(image.alt);
    image.dataset.outside = source;
    // Until the picture comes, its words stand there.
    const words = document.createElement('span');
    words.dataset.alt = '';
    words.textContent = image.alt;
    image.before(words);
  } else if (/^cid:/i.test(source)) {
    image.removeAttribute('src');
    image.dataset.cid = contentId(source.slice(4));
  }
}

function contentId(written: string) {
  try {
    return decodeURIComponent(written);
  } catch {
    return written;
  }
}

const isHidden = (image: HTMLImageElement) =>
  /display\s*:\s*none|visibility\s*:\s*hidden/i.test(image.getAttribute('style') ?? '');

/** The message's own pictures may be as small as they like. */
export function isTrackingImage(image: HTMLImageElement, source: string) {
  if (ownPicture.test(source)) return false;
  const style = image.getAttribute('style')?.toLowerCase() ?? '';
  return (
    /\b(track|pixel|beacon|open)(er|ing|ed)?\b/i.test(source) ||
    ['width', 'height'].some((side) => /^[01](px)?$/i.test(image.getAttribute(side)?.trim() ?? '')) ||
    isHidden(image) ||
    /(width|height)\s*:\s*[01](px)?\s*(;|!|$)/.test(style)
  );
}

/** Many an offer gives its pictures a frame or a line of such a height, and they are as large as a picture. */
const isSeen = (image: HTMLImageElement) =>
  ['width', 'height'].some((side) => parseInt(image.getAttribute(side) ?? '', 10) >= 20) && !isHidden(image);

/** What a link says may be another address than the one that it leads to. */
function openOutside(link: Element) {
  const address = link.getAttribute('href')!;
  if (!/^(https?|mailto):/i.test(address)) return link.removeAttribute('href');
  link.setAttribute('target', '_blank');
  link.setAttribute('rel', 'noopener noreferrer');
  link.setAttribute('title', address);
}

/** The frame is as high as its message: one that wants to be as high as its window would grow with each look. */
const withoutWindow = (style: string) =>
  style.replace(/([\d.]+)[sld]?v(?:h|b|min|max)\b/gi, (_length, share: string) => `${Number(share) * 6}px`);

/** What an element insists on itself beats every sheet. */
function yieldToGuards(style: CSSStyleDeclaration) {
  for (const name of [...style].filter((own) => style.getPropertyPriority(own)))
    style.setProperty(name, style.getPropertyValue(name));
}

/** Dark letters on a dark page: such a message keeps its white paper. */
const hasOwnColors = (root: Element) =>
  /(^|[\s;"'{-])(color|background(-color)?|bgcolor)\s*[:=]/i.test(root.innerHTML);

/** Nothing may lie over what the message says. Of what is important, the first layer counts most. */
const baseStyle = `
@layer guards {
  * { position: static !important; }
  html, body { height: auto !important; min-height: 0 !important; }
  img[data-outside], [data-alt]:has(+ img:not([data-outside])) { display: none !important; }
}
html { overflow-x: auto; overflow-y: hidden; }
body { margin: 0; font: 15px/23px 'Segoe UI', system-ui, sans-serif; overflow-wrap: anywhere; }
body > :first-child { margin-top: 0; }
img { max-width: 100%; }
img:not([height]), img[style*='aspect-ratio'] { height: auto; }
table { max-width: 100%; overflow-wrap: break-word; }
blockquote { margin: 0; padding-left: 12px; border-left: 2px solid #a9babe; }
pre { white-space: pre-wrap; }
`;
const paperStyle = ':root { color-scheme: light; } body { color: #0f252a; } a { color: #0b4a58; }';
const darkStyle = ':root { color-scheme: dark; } body { color: #e7eef0; } a { color: #93d3e1; }';
const sheetStyle = 'html { background: white; } body { padding: 12px; }';
