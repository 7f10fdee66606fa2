/** Pages draw a font that isn't installed with serifs, as these have them. */
const withSerifs = /^(?:cambria|garamond|georgia|palatino|times)/i;

/** As cells are drawn: where their font is missing, by one like it. */
export const withFallback = (font: string) => (withSerifs.test(font) ? font : `${font}, sans-serif`);

/** As the file and the tools name it. */
export const ownFont = (fonts: string) => fonts.split(',')[0]!.replaceAll(/["']/g, '').trim();
