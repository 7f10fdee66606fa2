import { ConversionFailure } from '#documents/conversion/conversion-failure.ts';
import { convertOffice, isOfficeOperation } from '#documents/conversion/convert-office.ts';

// Called as `--docx-to-pdf INPUT OUTPUT`. What it answers is one JSON record: a description, or why it failed.
const [name = '', input = '', output = ''] = process.argv.slice(2);

try {
  const operation = name.replace(/^--/, '');
  if (!isOfficeOperation(operation)) {
    throw new ConversionFailure('OFFICE_OPERATION_UNAVAILABLE', `The converter doesn't offer "${name}"`);
  }
  console.log(JSON.stringify((await convertOffice(operation, input, output)) ?? {}));
} catch (error) {
  const { message, code = null } = error as Partial<ConversionFailure>;
  console.log(JSON.stringify({ message, code }));
  process.exitCode = 1;
}
