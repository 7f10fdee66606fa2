/** Numbers and dates are others next time: what stays is the longest part without them. */
export function recurringText(text: string) {
  const parts = text
    .replace(/^\s*((re|fwd?|odg|aw|wg)\s*:\s*)+/i, '')
    .split(/\d+/)
    .map((part) => part.replace(/^[^\p{L}]+|[^\p{L}]+$/gu, ''));
  return parts.reduce((longest, part) => (part.length > longest.length ? part : longest), '');
}

export function patternOf(filename: string) {
  const dot = filename.lastIndexOf('.');
  const hasEnding = dot > 0;
  return {
    filename_contains: recurringText(hasEnding ? filename.slice(0, dot) : filename),
    extension: hasEnding ? filename.slice(dot + 1).toLowerCase() : ''
  };
}
