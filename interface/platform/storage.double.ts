/** An empty storage, as a browser's: what is kept in it are its own keys. */
export function memoryStorage() {
  const methods = {
    getItem: (name: string) => kept[name] ?? null,
    setItem: (name: string, value: string) => void (kept[name] = value),
    removeItem: (name: string) => void delete kept[name]
  };
  const kept = Object.create(methods) as Record<string, string> & typeof methods;
  return kept;
}
