/** Reads the answer of a helper program, which may print log lines before it and a help listing after it. */
export function extractHelperJson(text: unknown): unknown {
  if (typeof text !== 'string' || !text) return null;
  const beforeHelp = text.split(/^Commands:/m, 1)[0]!.trim();
  const whole = parse(beforeHelp);
  if (whole !== null) return whole;
  const balanced = firstBalanced(beforeHelp) ?? firstBalanced(text);
  return balanced === undefined ? null : parse(balanced);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

const closing: Record<string, string> = { '{': '}', '[': ']' };

function firstBalanced(text: string): string | undefined {
  const start = text.search(/[{[]/);
  if (start < 0) return;

  const awaited: string[] = [];
  let quoted = false;
  for (let at = start; at < text.length; at += 1) {
    const character = text[at]!;
    if (quoted) {
      if (character === '\\') at += 1;
      else if (character === '"') quoted = false;
    } else if (character === '"') {
      quoted = true;
    } else if (character in closing) {
      awaited.push(closing[character]!);
    } else if (character === '}' || character === ']') {
      if (awaited.pop() !== character) return;
      if (!awaited.length) return text.slice(start, at + 1);
    }
  }
}
