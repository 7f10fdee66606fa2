const office = 'application/vnd.openxmlformats-officedocument';
const openDocument = 'application/vnd.oasis.opendocument';
/** Of the files that the desktop takes in; the system's own file object would know them, bytes don't. */
const mediaTypes: Record<string, string> = {
  pdf: 'application/pdf',
  doc: 'application/msword',
  docx: `${office}.wordprocessingml.document`,
  odt: `${openDocument}.text`,
  rtf: 'application/rtf',
  txt: 'text/plain',
  xls: 'application/vnd.ms-excel',
  xlsx: `${office}.spreadsheetml.sheet`,
  ods: `${openDocument}.spreadsheet`,
  csv: 'text/csv',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: `${office}.presentationml.presentation`,
  odp: `${openDocument}.presentation`,
  xml: 'application/xml',
  json: 'application/json',
  eml: 'message/rfc822',
  msg: 'application/vnd.ms-outlook',
  zip: 'application/zip',
  p7m: 'application/pkcs7-mime',
  p7s: 'application/pkcs7-signature',
  asice: 'application/vnd.etsi.asic-e+zip',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  heic: 'image/heic'
};

const extensionOf = (name: string) => name.split('.').at(-1)!.toLowerCase();

/** A file without an ending was taken in because it begins like a PDF. */
export const mediaTypeOf = (name: string) =>
  name.includes('.') ? (mediaTypes[extensionOf(name)] ?? 'application/octet-stream') : 'application/pdf';
