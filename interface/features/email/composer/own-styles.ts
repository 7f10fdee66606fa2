/** Beyond that the page would stand still. */
const mostMatches = 100_000;

function* rulesIn(rules: CSSRuleList): Generator<CSSStyleRule> {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule) yield rule;
    // Who gets the letter has white paper, whatever screen this is.
    const isMeant =
      rule instanceof CSSMediaRule &&
      !rule.conditionText.includes('prefers-color-scheme') &&
      matchMedia(rule.conditionText).matches;
    if (isMeant) yield* rulesIn(rule.cssRules);
  }
}

/** Ids count more than classes, and those more than names of elements. */
const weightOf = (selector: string) =>
  [/#[\w-]+/g, /\.[\w-]+|\[[^\]]*\]|:[\w-]+/g, /(?<![\w.#:-])[a-z][\w-]*/gi].reduce(
    (weight, kind) => weight * 1000 + (selector.match(kind)?.length ?? 0),
    0
  );

function listRules(text: string) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(text);
  return [...rulesIn(sheet.cssRules)].flatMap(({ selectorText, style }) =>
    selectorText.split(',').map((selector) => ({ selector, style, weight: weightOf(selector) }))
  );
}

function lay(style: CSSStyleDeclaration, over: CSSStyleDeclaration) {
  for (const name of style) {
    const priority = style.getPropertyPriority(name);
    if (priority || !over.getPropertyPriority(name))
      over.setProperty(name, style.getPropertyValue(name), priority);
  }
}

/**
 * Writes into the elements of a message what its style sheets say of them: without these a crossed-out price would hold
 * again. Answers whether all could be written.
 */
export function writeOwnStyles(message: Document) {
  const sheets = [...message.querySelectorAll('style')].filter(
    ({ media }) => !media || matchMedia(media).matches
  );
  const rules = sheets
    .flatMap(({ textContent }) => listRules(textContent))
    .sort((one, other) => one.weight - other.weight);
  const styles = new Map<HTMLElement, CSSStyleDeclaration[]>();
  let matches = 0;
  for (const { selector, style } of rules) {
    for (const element of findAll(message, selector)) {
      if ((matches += 1) > mostMatches) return false;
      const given = styles.get(element);
      if (given) given.push(style);
      else styles.set(element, [style]);
    }
  }
  for (const [element, given] of styles) {
    const own = document.createElement('i').style;
    own.cssText = element.style.cssText;
    element.style.cssText = '';
    for (const style of [...given, own]) lay(style, element.style);
  }
  return true;
}

function findAll(message: Document, selector: string) {
  try {
    return message.querySelectorAll<HTMLElement>(selector);
  } catch {
    // One that was cut apart, or that no browser knows.
    return [];
  }
}
