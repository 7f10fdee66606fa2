import { ConversionFailure } from './conversion-failure.ts';
import { convertToPdf, drawSlides } from './libre-office.ts';

/** Each takes an input file and where the result goes. */
const conversions: Record<string, (input: string, output: string) => Promise<void>> = {
  '--docx-to-pdf': convertToPdf,
  '--xlsx-to-pdf': convertToPdf,
  '--pptx-to-pdf': convertToPdf,
  '--pptx-to-images': drawSlides
};

const [conversion = '', input = '', output = ''] = process.argv.slice(2);

try {
  const convert = conversions[conversion];
  if (!convert) {
    throw new ConversionFailure(
      'OFFICE_OPERATION_UNAVAILABLE',
      `The converter doesn't offer "${conversion}"`
    );
  }
  await convert(input, output);
  console.log('{}');
} catch (error) {
  const { message, code = null } = error as Partial<ConversionFailure>;
  console.log(JSON.stringify({ message, code }));
  process.exitCode = 1;
}
