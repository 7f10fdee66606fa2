/** The letters that stand for a name in an avatar. */
export function initialsOf(text: string) {
  const words = text.trim().split(/\s+/).filter(Boolean);
  return words.length === 0
    ? '?'
    : words
        .slice(0, 2)
        .map((word) => word.charAt(0).toUpperCase())
        .join('');
}
