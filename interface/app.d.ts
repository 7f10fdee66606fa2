declare module 'virtual:messages' {
  import type { MessageFormatElement } from '@formatjs/icu-messageformat-parser';

  /** A text that takes values is parsed when the page is built. */
  export type ParsedText = MessageFormatElement[];
  export type Texts = Record<string, string | ParsedText>;
  export const areas: string[];
  export function fetchTexts(language: string, catalogue: string): Promise<Texts>;
}

/** Where the hosted service answers, fixed when the page is built; empty for the page's own address. */
declare const __API_URL__: string;
declare const __WS_URL__: string;
/** Where the public registers answer, fixed when the page is built; empty for the service's look-alikes. */
declare const __REGISTERS__: { companies: string; publicFunds: string };
