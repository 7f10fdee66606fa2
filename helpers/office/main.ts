import { ConversionFailure } from '#documents/conversion/conversion-failure.ts';
import type { Language } from '#contract/shapes.ts';
import { convertOffice, isOfficeOperation } from '#documents/conversion/convert-office.ts';

// Called as `--docx-to-pdf INPUT OUTPUT`. What it answers is one JSON record: a description, or why it failed.
const [name = '', input = '', output = ''] = process.argv.slice(2);

const language = process.env.VELMORA_LANGUAGE as Language | undefined;

try {
  const operation = name.replace(/^--/, '');
  if (!isOfficeOperation(operation)) {
    throw new ConversionFailure('OFFICE_OPERATION_UNAVAILABLE', `The converter doesn't offer "${name}"`);
  }
  console.log(JSON.stringify((await convertOffice(operation, input, output, language)) ?? {}));
} catch (error) {
  const { message, code = null } = error as Partial<ConversionFailure>;
  console.log(JSON.stringify({ message, code }));
  process.exitCode = 1;
}
