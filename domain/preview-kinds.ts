const office =
  /^application\/(msword|rtf|vnd\.(ms-(excel|powerpoint)|oasis\.opendocument\.(text|spreadsheet|presentation)|openxmlformats-officedocument\..*))$/;

/** How a small picture of a file is made; nothing for files that none is made of. */
export function previewKind(mimeType: string): 'picture' | 'pdf' | 'office' | undefined {
  if (mimeType === 'application/pdf') return 'pdf';
  if (/^image\/(jpeg|png|gif|webp|avif|tiff|heic|heif|svg\+xml)$/.test(mimeType)) return 'picture';
  return office.test(mimeType) ? 'office' : undefined;
}
