import serifBold from '@expo-google-fonts/merriweather/700Bold/Merriweather_700Bold.ttf?url';
import serifBoldItalic from '@expo-google-fonts/merriweather/700Bold_Italic/Merriweather_700Bold_Italic.ttf?url';
import serifItalic from '@expo-google-fonts/merriweather/400Regular_Italic/Merriweather_400Regular_Italic.ttf?url';
import serif from '@expo-google-fonts/merriweather/400Regular/Merriweather_400Regular.ttf?url';
import monoBold from '@expo-google-fonts/noto-sans-mono/700Bold/NotoSansMono_700Bold.ttf?url';
import mono from '@expo-google-fonts/noto-sans-mono/400Regular/NotoSansMono_400Regular.ttf?url';
import sansBold from '@expo-google-fonts/roboto/700Bold/Roboto_700Bold.ttf?url';
import sansBoldItalic from '@expo-google-fonts/roboto/700Bold_Italic/Roboto_700Bold_Italic.ttf?url';
import sansItalic from '@expo-google-fonts/roboto/400Regular_Italic/Roboto_400Regular_Italic.ttf?url';
import sans from '@expo-google-fonts/roboto/400Regular/Roboto_400Regular.ttf?url';
import type { PdfFonts } from '#documents/pdf/draw-free-text.ts';

const files = {
  roboto: { '': sans, b: sansBold, i: sansItalic, bi: sansBoldItalic },
  merriweather: { '': serif, b: serifBold, i: serifItalic, bi: serifBoldItalic },
  'noto sans mono': { '': mono, b: monoBold }
};

let loading: Promise<PdfFonts> | undefined;

/** What typed text is written with: fonts with č, ć, đ and Cyrillic. Fetched when they are first needed. */
export const loadPdfFonts = () =>
  (loading ??= fetchFonts().catch((error: unknown) => {
    loading = undefined;
    throw error;
  }));

async function fetchFonts(): Promise<PdfFonts> {
  const families = Object.entries(files).map(async ([family, cuts]) => {
    const fonts = Object.entries(cuts).map(async ([cut, address]) => {
      const answer = await fetch(address);
      if (!answer.ok) throw new Error(`PDF font could not be loaded: ${family}`);
      return [cut, new Uint8Array(await answer.arrayBuffer())] as const;
    });
    return [family, Object.fromEntries(await Promise.all(fonts))] as const;
  });
  return Object.fromEntries(await Promise.all(families));
}
