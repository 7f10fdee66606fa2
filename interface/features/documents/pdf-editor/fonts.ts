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
import type { PdfFonts } from '#documents/pdf/letters.ts';

/** Fetched once. What has failed is tried again with the next save. */
function fetched(address: string) {
  let loading: Promise<Uint8Array> | undefined;
  const load = async () => {
    const answer = await fetch(address);
    if (!answer.ok) throw new Error(`PDF font could not be loaded: ${address}`);
    return new Uint8Array(await answer.arrayBuffer());
  };
  return () =>
    (loading ??= load().catch((error: unknown) => {
      loading = undefined;
      throw error;
    }));
}

/** What typed text is written with: fonts with č, ć, đ and Cyrillic. */
export const pdfFonts: PdfFonts = {
  roboto: {
    '': fetched(sans),
    b: fetched(sansBold),
    i: fetched(sansItalic),
    bi: fetched(sansBoldItalic)
  },
  merriweather: {
    '': fetched(serif),
    b: fetched(serifBold),
    i: fetched(serifItalic),
    bi: fetched(serifBoldItalic)
  },
  'noto sans mono': { '': fetched(mono), b: fetched(monoBold) }
};
