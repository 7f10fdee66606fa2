/** Longer ones take the browser seconds, and the service keeps no more of a message. */
const longest = 2_000_000;
/** What costs is not the length of a text but its tags: so many are cleaned and drawn before anybody notices. */
const mostTags = 10_000;
const deepestPart = 8;

export type EmailContent = { html: string; text: string; tooLarge: boolean };
type Parts = { html: string; text: string };

/**
 * What of a message is shown. Scanners and old programs put whole messages into the text, or HTML that is still encoded;
 * whatever only looks a little like that is a text that somebody wrote.
 */
export function parseEmailContent(html: string, text: string): EmailContent {
  if (html.length + text.length > longest) return tooLarge;
  const parts = [html, text].filter(looksLikeMime).map((raw) => parseMimeMultipart(raw));
  const found = parts.find((part) => part !== undefined);
  let shown: Parts = found ? { html: found.html, text: found.text || text } : { html, text };
  // Nothing of it could be read as a message.
  if (shown.html && !looksLikeHtml(shown.html) && looksLikeMime(shown.html))
    shown = { html: '', text: shown.html };
  if (!shown.html) {
    const decoded = decodeLeftover(shown.text);
    shown = looksLikeHtml(decoded) ? { html: decoded, text: '' } : { html: '', text: decoded };
  } else {
    shown = { ...shown, html: decodeLeftover(shown.html) };
  }
  return isHeavy(shown.html) ? tooLarge : { ...shown, tooLarge: false };
}

const tooLarge: EmailContent = { html: '', text: '', tooLarge: true };

function isHeavy(html: string) {
  if (html.length > longest) return true;
  let tags = 0;
  for (let place = html.indexOf('<'); place >= 0; place = html.indexOf('<', place + 1)) {
    // What is never closed lies within each other, and weighs most.
    if (html[place + 1] !== '/') tags += 1;
    if (tags > mostTags) return true;
  }
  return false;
}

const boundaryOf = (raw: string) => /^--([\w=.+?/'():,-]+)/m.exec(raw)?.[1];

/**
 * Its first boundary is followed by a part's head that names a real type. Before it stands the message's own head at most, and
 * nothing below the last one: whoever quotes such a part has words of his own beside it.
 */
function looksLikeMime(raw: string) {
  const boundary = boundaryOf(raw);
  if (!boundary) return false;
  const place = raw.indexOf(`--${boundary}`);
  const before = raw.slice(0, place).trim();
  const isHead = /^[\w-]+:/.test(before) && /^(content-type|mime-version):/im.test(before);
  if (before && !isHead && !/^this is a multi-?part message/i.test(before)) return false;
  const end = raw.lastIndexOf(`--${boundary}--`);
  if (end > place && raw.slice(end + boundary.length + 4).trim()) return false;
  const start = place + boundary.length + 2;
  const [head = ''] = raw.slice(start, start + 4000).split(/\r?\n\r?\n/, 1);
  return /^content-type:[ \t]*(text|multipart|image|application|message)\/[\w.+-]+[ \t]*(;|\r?$)/im.test(
    head
  );
}

// A tag ends at the next one's beginning, or a row of open ones would be read again from each. A text names people as
// <a.kovac@firma.rs>, which is no tag.
const looksLikeHtml = (text: string) =>
  /<(!doctype html|html|head|body|table|div|p|br|span|a|b|strong|font|h[1-6]|ul|ol|img)(?=[\s/>])[^<>]{0,2000}>/i.test(
    text
  );

/** The texts in a message of several parts; nothing where it has none. */
export function parseMimeMultipart(raw: string, depth = 0): Parts | undefined {
  const boundary = depth > deepestPart ? undefined : boundaryOf(raw);
  if (!boundary) return;
  const found: Parts = { html: '', text: '' };
  // A whole line: the boundary of an inner message often begins like that of the outer one.
  const line = new RegExp(`^--${boundary.replace(/[.+?()]/g, '\\$&')}(?:--)?[ \\t]*\\r?$`, 'm');
  for (const piece of raw.split(line)) {
    const end = /\r?\n\r?\n/.exec(piece);
    if (!end) continue;
    const head = piece.slice(0, end.index);
    const type = headerOf(head, 'content-type').split(';', 1)[0]!.trim();
    const body = decode(
      piece.slice(end.index + end[0].length).trim(),
      headerOf(head, 'content-transfer-encoding'),
      /charset="?([\w.-]+)/.exec(headerOf(head, 'content-type'))?.[1]
    );
    if (type.includes('text/html')) found.html = body;
    else if (type.includes('text/plain')) found.text ||= body;
    else if (type.includes('multipart/')) {
      const inner = parseMimeMultipart(piece, depth + 1);
      found.html = inner?.html || found.html;
      found.text ||= inner?.text ?? '';
    }
  }
  return found.html || found.text ? found : undefined;
}

/** With the lines that continue it. */
const headerOf = (head: string, name: string) =>
  new RegExp(`^${name}:([^\\r\\n]*(?:\\r?\\n[ \\t][^\\r\\n]*)*)`, 'im')
    .exec(head)?.[1]
    ?.trim()
    .toLowerCase() ?? '';

function decode(body: string, encoding: string, charset = 'utf-8') {
  if (encoding === 'quoted-printable') return decodeQuotedPrintable(body, charset);
  if (encoding !== 'base64') return body;
  try {
    return readBytes(atob(body.replace(/[^\w+/]/g, '')), charset);
  } catch {
    return body;
  }
}

/**
 * Text that was left encoded: lines are cut where they get too long, after 76 signs at the latest, or attributes begin with
 * "=3D". An address with "?id=20" proves nothing, and neither does a text in which "=" stands for itself.
 */
function decodeLeftover(text: string) {
  const isEncoded =
    /=3D["']|^.{60,75}=\r?$/m.test(text) && /=[\dA-F]{2}/.test(text) && !/=(?![\dA-F]{2}|\r?\n|$)/.test(text);
  return isEncoded ? decodeQuotedPrintable(text, 'utf-8') : text;
}

function decodeQuotedPrintable(text: string, charset: string) {
  const joined = text.replace(/=[ \t]*\r?\n/g, '');
  // Letters beside the codes are decoded already: only runs of codes are bytes.
  return joined.replace(/(?:=[\da-f]{2})+/gi, (codes) =>
    readBytes(
      codes.replace(/=(..)/g, (_code, hex: string) => String.fromCharCode(parseInt(hex, 16))),
      charset
    )
  );
}

function readBytes(binary: string, charset: string) {
  const bytes = Uint8Array.from(binary, (letter) => letter.charCodeAt(0));
  try {
    return new TextDecoder(charset, { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1250').decode(bytes);
  }
}
