/** What a registration has said of where it came from. The page sends it encoded, and a stranger may send anything. */
export function readAttribution(text: string | null): Record<string, unknown> {
  try {
    const known: unknown = JSON.parse(decodeURIComponent(text ?? ''));
    return typeof known === 'object' && known !== null ? (known as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
