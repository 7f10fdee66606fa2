import { getApiBase } from '#core/config.ts';

/** Plain paths only: "//host" would lead elsewhere, ".." out of where logos lie. */
const isLogoPath = (path: string) =>
  /^\/(?!\/)[\w\-./~%]*(\?[\w\-.~%=&]*)?$/.test(path) && !/\.\.|%2e|%2f|%5c|\/\//i.test(path);

/** The address of a logo that may be shown, or "". */
export function resolveLogoUrl(address: string | null | undefined) {
  const text = (address ?? '').trim();
  if (!text) return '';
  if (/^[a-z][a-z\d+.-]*:/i.test(text)) {
    const url = URL.parse(text);
    const isLocal = url?.protocol === 'http:' && ['localhost', '127.0.0.1'].includes(url.hostname);
    // The path is tested as it was written, before the parser resolves its dots.
    const path = text.replace(/^[a-z][a-z\d+.-]*:\/\/[^/?#]*/i, '') || '/';
    return url && (url.protocol === 'https:' || isLocal) && isLogoPath(path) ? url.href : '';
  }
  if (!isLogoPath(text)) return '';
  const base = getApiBase();
  return /^https?:/i.test(base) ? (URL.parse(text, URL.parse(base)?.origin)?.href ?? '') : text;
}
