import { createWriteStream } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import {
  convertOfficeFile,
  convertPicture,
  getOfficeCapabilities,
  largestOfficeRequest,
  officeOperations,
  readPdfSignatures,
  type OfficeOperation
} from '#contract/office.ts';
import { isOfficeOperation, needsOffice } from '#documents/conversion/convert-office.ts';
import { findEngines } from '#documents/conversion/libre-office.ts';
import { beforeUpload, FileAnswer, handleSlowly } from '../core/handle.ts';
import { languageOf } from '../core/language.ts';
import { Refusal } from '../core/refusal.ts';
import { inThreads } from '../core/workers.ts';
import type * as converting from './converting.ts';
import type * as redrawing from './pictures.ts';
import { inspectSignatures, largestSigned } from './signatures.ts';

const converter = new URL('./converting.ts', import.meta.url);
const computing = inThreads<typeof converting>(converter, { forCaller: true });
/** LibreOffice takes its time, and poppler, which then draws the slides. */
const drawing = inThreads<typeof converting>(converter, {
  seconds: 200,
  startsProgram: true,
  forCaller: true
});
const pictures = inThreads<typeof redrawing>(new URL('./pictures.ts', import.meta.url), { forCaller: true });

const documentTypes = [
  ['word', /^\.(docx?|odt|rtf)$/],
  ['sheet', /^\.(xlsx?|ods)$/],
  ['slides', /^\.(pptx?|odp)$/]
] as const;
const typeOf = (name: string) =>
  documentTypes.find(([, names]) => names.test(extname(name).toLowerCase()))?.[0];

handleSlowly(getOfficeCapabilities, async ({ query: { name, size = 0 } }) => {
  const { office, drawing: slides } = await findEngines();
  const documentType = name === undefined ? null : (typeOf(name) ?? null);
  const isUnknown = name !== undefined && !documentType;
  const isTooLarge = size > largestOfficeRequest;
  const isThere = (operation: OfficeOperation) =>
    (office || !needsOffice(operation)) && (slides || operation !== 'pptx-to-images');
  const operations = isUnknown || isTooLarge ? [] : officeOperations.filter(isThere);
  return {
    available: operations.length > 0,
    operations,
    document_type: documentType,
    max_request_bytes: largestOfficeRequest,
    reason: isUnknown
      ? ('format' as const)
      : isTooLarge
        ? ('size' as const)
        : office && slides
          ? null
          : ('engine' as const)
  };
});

beforeUpload(convertOfficeFile, () => largestOfficeRequest);
handleSlowly(convertOfficeFile, async ({ service, db, user, params: { operation }, uploads: [file] }) => {
  if (!isOfficeOperation(operation)) {
    throw new Refusal(404, 'OFFICE_OPERATION_UNAVAILABLE', `There is no conversion "${operation}"`);
  }
  if (!file?.size) throw new Refusal(400, 'FILE_REQUIRED', 'The form brings no file');

  const folder = await mkdtemp(join(tmpdir(), 'velmora-office-'));
  try {
    const [input, output] = [join(folder, 'input'), join(folder, `output.${resultOf(operation)}`)];
    if (operation === 'pptx-to-images') await mkdir(output);
    const { convert } = needsOffice(operation) ? drawing : computing;
    const description = await convert(async () => {
      await pipeline(service.files.read(file.hash), createWriteStream(input));
      return { operation, input, output, language: languageOf(db, user.id) };
    });
    if (description)
      return new FileAnswer('info.json', 'application/json', Buffer.from(JSON.stringify(description)));
    const result =
      operation === 'pptx-to-images' ? await computing.packSlides(output) : await readFile(output);
    return new FileAnswer(`document.${resultOf(operation)}`, 'application/octet-stream', result);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});

const largestPicture = 50 * 1024 * 1024;

beforeUpload(convertPicture, () => largestPicture);
handleSlowly(convertPicture, async ({ service, uploads: [file] }) => {
  if (!file?.size) throw new Refusal(400, 'FILE_REQUIRED', 'The form brings no file');
  const pages = await pictures.redrawPicture(async () => ({
    bytes: await service.files.bytes(file.hash)
  }));
  return new FileAnswer('pictures.zip', 'application/zip', Buffer.from(pages));
});

beforeUpload(readPdfSignatures, () => largestSigned);
handleSlowly(readPdfSignatures, async ({ service, uploads: [file] }) => {
  if (!file?.size) throw new Refusal(400, 'FILE_REQUIRED', 'The form brings no file');
  return inspectSignatures(service, file.hash, computing);
});

/** How the result's name ends. */
function resultOf(operation: OfficeOperation) {
  const result = operation.split('-').at(-1)!;
  return { images: 'zip', sfdt: 'json', sfjson: 'json', info: 'json' }[result] ?? result;
}
