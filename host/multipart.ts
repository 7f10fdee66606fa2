/** Reads the text fields of a form body. */
export function parseMultipartFields(body: Uint8Array, contentType: string): Record<string, string> {
  const [, quoted, plain] = /boundary=(?:"([^"]+)"|([^;\s]+))/i.exec(contentType) ?? [];
  const boundary = quoted ?? plain;
  if (!boundary) return {};

  const fields = new Map<string, string>();
  for (const part of Buffer.from(body).toString('utf8').split(`--${boundary}`)) {
    const headersEnd = part.indexOf('\r\n\r\n');
    if (headersEnd < 0) continue;
    const name = /\bname="([^"]*)"/i.exec(part.slice(0, headersEnd))?.[1];
    if (name !== undefined) fields.set(name, part.slice(headersEnd + 4).replace(/\r\n$/, ''));
  }
  return Object.fromEntries(fields);
}
