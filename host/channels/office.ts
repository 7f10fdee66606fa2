import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CallName, OfficeConversionResult } from '#contract/bridge.ts';
import { conversionKey, findConversion, keepConversion } from '../conversion-cache.ts';
import { temporaryFolder } from '../folders.ts';
import { ConversionError, runOfficeConverter } from '../programs/office-converter.ts';
import { serveCall } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateString } from '../validation.ts';

export const docxToSfdt = serveCall('docx-to-sfdt', async ({ buffer, language }) =>
  toEditorText('docx-to-sfdt', 'Sfdt', 'docx', officeFile(buffer), languageName(language))
);
export const xlsxToSfjson = serveCall('xlsx-to-sfjson', async ({ buffer, language }) =>
  toEditorText('xlsx-to-sfjson', 'Json', 'xlsx', officeFile(buffer), languageName(language))
);

export const sfdtToDocx = serveCall('sfdt-to-docx', async ({ sfdt }) =>
  toFile('sfdt-to-docx', ['json', 'docx'], editorText(sfdt, 'sfdt'))
);
export const sfjsonToXlsx = serveCall('sfjson-to-xlsx', async ({ json }) =>
  toFile('sfjson-to-xlsx', ['json', 'xlsx'], editorText(json, 'json'))
);
export const docxToPdf = serveCall('docx-to-pdf', async ({ buffer, language }) =>
  toFile('docx-to-pdf', ['docx', 'pdf'], officeFile(buffer), languageName(language))
);
export const xlsxToPdf = serveCall('xlsx-to-pdf', async ({ buffer, language }) =>
  toFile('xlsx-to-pdf', ['xlsx', 'pdf'], officeFile(buffer), languageName(language))
);
export const pptxToPdf = serveCall('pptx-to-pdf', async ({ buffer, language }) =>
  toFile('pptx-to-pdf', ['pptx', 'pdf'], officeFile(buffer), languageName(language))
);

export const sfdtToPdf = serveCall('sfdt-to-pdf', async ({ sfdt }) => {
  const text = editorText(sfdt, 'sfdt');
  return convert('sfdt-to-pdf', async (file) => {
    const [input, middle, output] = [file('in.json'), file('mid.docx'), file('out.pdf')];
    await writeFile(input, text);
    await runOfficeConverter(['--sfdt-to-docx', input, middle]);
    await runOfficeConverter(['--docx-to-pdf', middle, output]);
    return { Buffer: await readFile(output) };
  });
});

export const pptxToImages = serveCall('pptx-to-images', async ({ buffer }) => {
  const presentation = officeFile(buffer);
  return convert('pptx-to-images', async (file) => {
    const [input, slides] = [file('in.pptx'), file('slides')];
    await writeFile(input, presentation);
    await mkdir(slides);
    await runOfficeConverter(['--pptx-to-images', input, slides]);
    const names = (await readdir(slides)).filter((name) => /\.png$/i.test(name)).sort();
    const images = await Promise.all(names.map((name) => readFile(join(slides, name))));
    return { Slides: images, SlideCount: images.length };
  });
});

export const docxInfo = serveCall('docx-info', async ({ buffer }) =>
  describe('docx-info', 'docx', officeFile(buffer))
);
export const xlsxInfo = serveCall('xlsx-info', async ({ buffer }) =>
  describe('xlsx-info', 'xlsx', officeFile(buffer))
);
export const pptxInfo = serveCall('pptx-info', async ({ buffer }) =>
  describe('pptx-info', 'pptx', officeFile(buffer))
);

function editorText(value: unknown, name: string): string {
  return validateString(value, name, { maxLength: byteCaps.office });
}

function officeFile(value: unknown) {
  return toBoundedBuffer(value, 'buffer', { maxBytes: byteCaps.office });
}

const languageName = (value: unknown) =>
  value === undefined ? undefined : validateString(value, 'language', { pattern: /^[a-z]{2}$/ });

/** Opening a document again is common, and converting it for the editor takes seconds. */
async function toEditorText(
  channel: CallName,
  field: 'Sfdt' | 'Json',
  extension: string,
  content: Buffer,
  language?: string
) {
  const key = conversionKey(`${channel} ${language}`, content);
  const known = findConversion(key);
  if (known !== undefined) return { Success: true, [field]: known, Cached: true as const };

  return convert(channel, async (file) => {
    const [input, output] = [file(`in.${extension}`), file('out.json')];
    await writeFile(input, content);
    await runOfficeConverter([`--${channel}`, input, output], language);
    const text = await readFile(output, 'utf8');
    keepConversion(key, text);
    return { [field]: text };
  });
}

function toFile(
  channel: CallName,
  [from, to]: [string, string],
  content: string | Buffer,
  language?: string
) {
  return convert(channel, async (file) => {
    const [input, output] = [file(`in.${from}`), file(`out.${to}`)];
    await writeFile(input, content);
    await runOfficeConverter([`--${channel}`, input, output], language);
    return { Buffer: await readFile(output) };
  });
}

function describe(channel: CallName, extension: string, content: Buffer) {
  return convert(channel, async (file) => {
    const input = file(`info.${extension}`);
    await writeFile(input, content);
    return { Metadata: await runOfficeConverter([`--${channel}`, input]) };
  });
}

type Payload = Omit<OfficeConversionResult, 'Success'>;

/** `work` names its files by `file`; they are gone when it ends, with all that the converter put beside them. */
async function convert(
  channel: CallName,
  work: (file: (name: string) => string) => Promise<Payload>
): Promise<OfficeConversionResult> {
  const id = randomUUID();
  try {
    return { Success: true, ...(await work((name) => join(temporaryFolder, `${id}-${name}`))) };
  } catch (error) {
    console.error(`${channel} failed:`, error);
    const ErrorCode = error instanceof ConversionError ? error.code : null;
    return { Success: false, Message: (error as Error).message, ErrorCode };
  } finally {
    await removeFilesOf(id).catch(() => {});
  }
}

async function removeFilesOf(id: string) {
  const names = (await readdir(temporaryFolder)).filter((name) => name.startsWith(id));
  const removals = names.map((name) => rm(join(temporaryFolder, name), { recursive: true, force: true }));
  await Promise.allSettled(removals);
}
