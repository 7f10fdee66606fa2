import type { OfficeConversionResult } from '#contract/bridge.ts';
import { convertOfficeFile, type OfficeErrorCode } from '#contract/office.ts';
import { codeOf, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { language } from '#core/language.svelte.ts';
import { platformProvider, PlatformCapability } from '#platform/provider.ts';

type Drawing = 'docx-to-pdf' | 'xlsx-to-pdf' | 'pptx-to-pdf' | 'pptx-to-images';
/** Into the text that holds a file of today's format. */
type Modernising = 'docx-to-sfdt' | 'xlsx-to-sfjson';

/** What the converter's refusals mean to somebody who wants to look at a document. */
export const conversionFailures = {
  OFFICE_ENGINE_MISSING: 'preview.converterMissing',
  OFFICE_OPERATION_UNAVAILABLE: 'preview.converterMissing',
  OFFICE_TIMEOUT: 'preview.converterSlow',
  OFFICE_ENCRYPTED: 'preview.encrypted',
  OFFICE_UNSUPPORTED_FILE: 'preview.damaged',
  XLSX_UNSUPPORTED_FILE: 'preview.damaged',
  OFFICE_CONVERSION_FAILED: 'preview.converterFailed'
} satisfies Partial<Record<OfficeErrorCode, PlainMessageKey>>;

/** Whether the file itself is to blame. Then no editor opens it, either. */
export const isUnreadable = (error: unknown) =>
  /^(|OFFICE_ENCRYPTED|(OFFICE|XLSX)_UNSUPPORTED_FILE)$/.test(codeOf(error));

/** An office document as pages: on the desktop by the host's converter, else by the service. */
export async function toPdf(file: Blob, operation: Exclude<Drawing, 'pptx-to-images'>, signal?: AbortSignal) {
  const natively = {
    'docx-to-pdf': 'docxToPdf',
    'xlsx-to-pdf': 'xlsxToPdf',
    'pptx-to-pdf': 'pptxToPdf'
  } as const;
  const pdf = canConvertHere()
    ? expectSuccess(
        await platformProvider.office[natively[operation]]({
          buffer: await file.arrayBuffer(),
          language: language.code
        })
      ).Buffer!
    : await convertRemotely(file, operation, signal);
  return new Blob([pdf as BlobPart], { type: 'application/pdf' });
}

/** One picture a slide. */
export async function toSlides(file: Blob, signal?: AbortSignal): Promise<Blob[]> {
  if (canConvertHere()) {
    const { Slides = [] } = expectSuccess(
      await platformProvider.office.pptxToImages({ buffer: await file.arrayBuffer() })
    );
    return Slides.map((slide) => new Blob([slide as BlobPart], { type: 'image/png' }));
  }
  return unpackPictures(await convertRemotely(file, 'pptx-to-images', signal));
}

export const canConvertHere = () => platformProvider.supports(PlatformCapability.OFFICE_CONVERSION);

export const convertRemotely = (file: Blob, operation: Drawing | Modernising, signal?: AbortSignal) =>
  apiClient.call(convertOfficeFile, {
    params: { operation },
    files: { file: new File([file], 'document') },
    signal,
    skipErrorReportPrompt: true
  });

export function expectSuccess(result: OfficeConversionResult) {
  if (!result.Success) throw Object.assign(new Error(result.Message), { code: result.ErrorCode ?? '' });
  return result;
}

/** The service packs pictures in a ZIP, in the order of their names. */
export async function unpackPictures(zip: Blob) {
  const { unzipSync } = await import('fflate');
  const files = unzipSync(new Uint8Array(await zip.arrayBuffer()));
  return Object.keys(files)
    .sort()
    .map((name) => {
      const type = name.endsWith('.png') ? 'image/png' : 'image/jpeg';
      return new Blob([files[name] as BlobPart], { type });
    });
}
