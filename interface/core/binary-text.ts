/** The text of a field that travels as bytes: UTF-8 in base64. Fails for what is neither. */
export function fromBinary(value: string) {
  const bytes = Uint8Array.from(atob(value), (sign) => sign.charCodeAt(0));
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}
