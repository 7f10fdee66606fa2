import * as fontkit from 'fontkit';
import type { FontFamily } from '#domain/invoice-style.ts';
import { prepareFont } from './prepare-font.ts';

/**
 * Whole fonts, because those split by alphabet lack č, ć or đ in one file or the other. A PDF takes along only
 * the letters that it uses. Written out one by one: the page's bundler finds files by their full names.
 */
const fontFiles: Record<FontFamily, readonly [regular: URL, bold: URL]> = {
  inter: [
    new URL('../node_modules/@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf', import.meta.url),
    new URL('../node_modules/@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf', import.meta.url)
  ],
  roboto: [
    new URL('../node_modules/@expo-google-fonts/roboto/400Regular/Roboto_400Regular.ttf', import.meta.url),
    new URL('../node_modules/@expo-google-fonts/roboto/700Bold/Roboto_700Bold.ttf', import.meta.url)
  ],
  sourcesans: [
    new URL(
      '../node_modules/@expo-google-fonts/source-sans-3/400Regular/SourceSans3_400Regular.ttf',
      import.meta.url
    ),
    new URL(
      '../node_modules/@expo-google-fonts/source-sans-3/700Bold/SourceSans3_700Bold.ttf',
      import.meta.url
    )
  ],
  ibmplexsans: [
    new URL(
      '../node_modules/@expo-google-fonts/ibm-plex-sans/400Regular/IBMPlexSans_400Regular.ttf',
      import.meta.url
    ),
    new URL(
      '../node_modules/@expo-google-fonts/ibm-plex-sans/700Bold/IBMPlexSans_700Bold.ttf',
      import.meta.url
    )
  ],
  librefranklin: [
    new URL(
      '../node_modules/@expo-google-fonts/libre-franklin/400Regular/LibreFranklin_400Regular.ttf',
      import.meta.url
    ),
    new URL(
      '../node_modules/@expo-google-fonts/libre-franklin/700Bold/LibreFranklin_700Bold.ttf',
      import.meta.url
    )
  ],
  merriweather: [
    new URL(
      '../node_modules/@expo-google-fonts/merriweather/400Regular/Merriweather_400Regular.ttf',
      import.meta.url
    ),
    new URL(
      '../node_modules/@expo-google-fonts/merriweather/700Bold/Merriweather_700Bold.ttf',
      import.meta.url
    )
  ],
  lato: [
    new URL('../node_modules/lato-font/fonts/lato-normal/lato-normal.ttf', import.meta.url),
    new URL('../node_modules/lato-font/fonts/lato-bold/lato-bold.ttf', import.meta.url)
  ],
  nunitosans: [
    new URL(
      '../node_modules/@expo-google-fonts/nunito-sans/400Regular/NunitoSans_400Regular.ttf',
      import.meta.url
    ),
    new URL('../node_modules/@expo-google-fonts/nunito-sans/700Bold/NunitoSans_700Bold.ttf', import.meta.url)
  ]
};

/** Page and service read files in their own ways. */
export type ReadFile = (address: URL) => Promise<Uint8Array>;

/** The families that were used so far. Reading a font takes longer than drawing an invoice. */
export class FontShelf {
  readonly #readFile: ReadFile;
  readonly #families = new Map<string, Promise<[regular: fontkit.Font, bold: fontkit.Font]>>();

  constructor(readFile: ReadFile) {
    this.#readFile = readFile;
  }

  #take(family: string) {
    const files = Object.hasOwn(fontFiles, family) ? fontFiles[family as FontFamily] : undefined;
    if (!files) throw new Error(`Unknown font family: ${family}`);
    let fonts = this.#families.get(family);
    if (!fonts) {
      fonts = Promise.all([this.#parse(files[0]), this.#parse(files[1])]);
      fonts.catch(() => this.#families.delete(family));
      this.#families.set(family, fonts);
    }
    return fonts;
  }

  async #parse(file: URL) {
    const bytes = await this.#readFile(file);
    return prepareFont(fontkit.create(bytes as Buffer) as fontkit.Font);
  }

  /**
   * Gives a document its two fonts, `MainFont` and `MainFont-Bold`. A family that fails is replaced by Roboto, and so
   * is one that can't write the text: some know no Greek.
   */
  async registerInvoiceFonts(document: PDFKit.PDFDocument, family: string, text = ''): Promise<void> {
    try {
      const [regular, bold] = await this.#take(family);
      const isMissing = (letter: string) => !regular.hasGlyphForCodePoint(letter.codePointAt(0)!);
      const missing = family === 'roboto' ? undefined : text.match(/\p{L}/gu)?.find(isMissing);
      if (missing) throw new Error(`it has no "${missing}"`);
      // The library takes parsed fonts too, but its types know of bytes only.
      document.registerFont('MainFont', regular as unknown as Uint8Array);
      document.registerFont('MainFont-Bold', bold as unknown as Uint8Array);
      document.font('MainFont').font('MainFont-Bold').font('MainFont');
    } catch (error) {
      if (family === 'roboto') throw error;
      const { message } = error as Error;
      console.warn(`Font "${family}" failed, falling back to roboto: ${message}`);
      await this.registerInvoiceFonts(document, 'roboto');
    }
  }
}
