import { fromBase64 } from '#documents/base64.ts';
import { fromWordText } from '#documents/word/word-text.ts';
import { getOfficeCapabilities } from '#contract/office.ts';
import { apiClient } from '#core/http.ts';
import { language } from '#core/language.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import { canConvertHere, convertRemotely, expectSuccess } from '../convert.ts';
import type { DocumentRecord } from '../record.ts';
import type { Unavailable } from '../preview/editors.ts';

export type OfficeMode = 'word' | 'excel';

const operations = { word: 'docx-to-sfdt', excel: 'xlsx-to-sfjson' } as const;

const mainParts = { word: 'word/document.xml', excel: 'xl/workbook.xml' };

/** Whether the file is of today's format: the names of what a package holds stand at its end. */
async function isModern(mode: OfficeMode, file: Blob) {
  const read = async (part: Blob) => new TextDecoder('latin1').decode(await part.arrayBuffer());
  const [head, names] = await Promise.all([read(file.slice(0, 2)), read(file.slice(-262_144))]);
  return head === 'PK' && names.includes(mainParts[mode]);
}

/** Only files of old formats need the converter; the editors read and write today's by themselves. */
export async function findObstacle(
  mode: OfficeMode,
  record: DocumentRecord,
  file: Blob
): Promise<Unavailable | undefined> {
  if (canConvertHere() || (await isModern(mode, file))) return;
  const offer = await apiClient.call(getOfficeCapabilities, {
    query: { name: record.name, size: file.size }
  });
  if (offer.available && offer.operations.includes(operations[mode])) return;
  return offer.reason === 'engine' || !offer.reason ? 'service' : 'format';
}

/** The document as docx or xlsx; a refused conversion fails with an `OfficeErrorCode`. */
export async function toModernFile(mode: OfficeMode, file: Blob, signal: AbortSignal): Promise<Uint8Array> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (await isModern(mode, file)) return bytes;
  const text = canConvertHere()
    ? await convertHere(mode, bytes)
    : await (await convertRemotely(file, operations[mode], signal)).text();
  if (mode === 'word') return fromWordText(text);
  return fromBase64((JSON.parse(text) as { Package: string }).Package);
}

async function convertHere(mode: OfficeMode, buffer: Uint8Array) {
  const { office } = platformProvider;
  const file = { buffer, language: language.code };
  const { Sfdt, Json } = expectSuccess(
    await (mode === 'word' ? office.docxToSfdt(file) : office.xlsxToSfjson(file))
  );
  return (Sfdt ?? Json)!;
}
