type Base64 = { encode: (bytes: Uint8Array) => string; decode: (text: string) => Uint8Array };

/**
 * Messages between page and host are JSON in which byte arrays stay byte arrays.
 * The page gets this function as text, so it uses nothing from outside itself.
 */
export function messageText({ encode, decode }: Base64) {
  // Before JSON sees them, because a Buffer would turn itself into a list of numbers.
  function pack(value: unknown): unknown {
    if (value instanceof Uint8Array) return { $bytes: encode(value) };
    if (Array.isArray(value)) return value.map(pack);
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, pack(member)]));
  }

  return {
    write: (message: object): string => JSON.stringify(pack(message)),
    read: (text: string) =>
      JSON.parse(text, (_name, value) => (typeof value?.$bytes === 'string' ? decode(value.$bytes) : value))
  };
}
