import Type from 'typebox';
import { Bytes, endpoint, signedIn } from './endpoint.ts';
import type { PdfSignatureDetails } from './signer.ts';

/** What the converter can do, by the names that its callers use. */
export const officeOperations = [
  'docx-to-sfdt',
  'sfdt-to-docx',
  'docx-info',
  'docx-to-pdf',
  'sfdt-to-pdf',
  'xlsx-to-sfjson',
  'sfjson-to-xlsx',
  'xlsx-info',
  'xlsx-to-pdf',
  'pptx-to-pdf',
  'pptx-to-images',
  'pptx-info'
] as const;
export type OfficeOperation = (typeof officeOperations)[number];

export type OfficeErrorCode =
  /** The converter doesn't know this operation. */
  | 'OFFICE_OPERATION_UNAVAILABLE'
  /** LibreOffice or poppler isn't installed. */
  | 'OFFICE_ENGINE_MISSING'
  | 'OFFICE_TIMEOUT'
  | 'OFFICE_ENCRYPTED'
  /** The bytes are no document of the kind that the operation asks for. */
  | 'OFFICE_UNSUPPORTED_FILE'
  | 'XLSX_UNSUPPORTED_FILE'
  /** The text isn't one that the editors write. */
  | 'SFDT_INVALID'
  | 'XLSX_INVALID_SFJSON'
  /** LibreOffice or poppler ended with an error. */
  | 'OFFICE_CONVERSION_FAILED';

/** Largest input in bytes; texts hold their package in Base64 and count the same. */
export const largestOfficeRequest = 100 * 1024 * 1024;

const Capabilities = Type.Object({
  available: Type.Boolean(),
  operations: Type.Array(Type.Enum([...officeOperations])),
  document_type: Type.Union([Type.Enum(['word', 'sheet', 'slides']), Type.Null()]),
  max_request_bytes: Type.Integer(),
  /** Why something is missing: the document's format or size, or the service has no office program. */
  reason: Type.Union([Type.Enum(['format', 'size', 'engine']), Type.Null()])
});

/** What can be done here, with a document of this name and size or at all. */
export const getOfficeCapabilities = endpoint('GET', '/office/capabilities', {
  access: signedIn,
  query: Type.Object({
    name: Type.Optional(Type.String({ maxLength: 300 })),
    size: Type.Optional(Type.Integer({ minimum: 0 }))
  }),
  answer: Capabilities
});

/**
 * Converts the form's one file. The answer is the new file; descriptions come as JSON, slides as a ZIP of PNG pictures
 * in the order of their names. Failures carry an `OfficeErrorCode`.
 */
export const convertOfficeFile = endpoint('POST', '/office/convert/:operation', {
  access: signedIn,
  files: 1,
  answer: Bytes,
  audit: false
});

/**
 * The form's one picture in a form that every browser shows: a ZIP of one picture a page, in the order of their names.
 * For HEIC and TIFF; what isn't a picture answers 422 UNREADABLE_PICTURE.
 */
export const convertPicture = endpoint('POST', '/office/pictures', {
  access: signedIn,
  files: 1,
  answer: Bytes,
  audit: false
});

/** The signatures of the form's one PDF, judged as the desktop's signer does it. */
export const readPdfSignatures = endpoint('POST', '/office/signatures', {
  access: signedIn,
  files: 1,
  answer: Type.Unsafe<PdfSignatureDetails>({}),
  audit: false
});
