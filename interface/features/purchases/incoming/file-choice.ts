const endings = ['pdf', 'png', 'jpg', 'jpeg', 'webp', 'tif', 'tiff'];
export const acceptedFiles = endings.map((ending) => `.${ending}`);
const types = [
  '',
  'application/octet-stream',
  'application/pdf',
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/tiff'
];
const largest = 20 * 1024 * 1024;
const mostAtOnce = 20;

/** Those of the chosen files that can be invoices, and no more than are taken at once. */
export const usableFiles = (files: File[]) =>
  files
    .filter(
      ({ name, type, size }) =>
        acceptedFiles.some((ending) => name.toLowerCase().endsWith(ending)) &&
        types.includes(type.toLowerCase()) &&
        size <= largest
    )
    .slice(0, mostAtOnce);
