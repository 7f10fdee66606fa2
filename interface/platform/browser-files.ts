import { cleanFileName } from './file-name.ts';

export type SavedFile = {
  buffer?: BlobPart | number[];
  bytes?: BlobPart | number[];
  blob?: Blob;
  fileName?: string;
  name?: string;
  mimeType?: string;
  type?: string;
};

export function saveViaDownloadLink(file: Blob | SavedFile): 'success' {
  const address = URL.createObjectURL(toBlob(file));
  const link = document.createElement('a');
  link.href = address;
  link.download = cleanFileName(nameOf(file));
  link.rel = 'noopener';
  link.hidden = true;
  try {
    document.body.append(link);
    link.click();
    return 'success';
  } finally {
    // The browser reads the address only after the click has run its course.
    setTimeout(() => {
      link.remove();
      URL.revokeObjectURL(address);
    }, 0);
  }
}

export function toBlob(file: Blob | SavedFile): Blob {
  if (file instanceof Blob) return file;
  if (file.blob instanceof Blob) return file.blob;
  const content = file.buffer ?? file.bytes;
  if (content instanceof Blob) return content;
  if (!content) throw new Error('A file buffer or Blob is required.');
  const part = Array.isArray(content) ? new Uint8Array(content) : content;
  return new Blob([part], { type: file.mimeType ?? file.type ?? 'application/octet-stream' });
}

export function nameOf(file: Blob | SavedFile): string | undefined {
  if ('fileName' in file && file.fileName) return file.fileName;
  return 'name' in file ? file.name : undefined;
}

type FileChoice = { multiple?: boolean; accept?: string | string[]; capture?: string };

export function openFilePicker(choice: FileChoice = {}): Promise<{ cancelled: boolean; files: File[] }> {
  const input = document.createElement('input');
  input.type = 'file';
  input.hidden = true;
  input.multiple = choice.multiple === true;
  if (choice.accept) input.accept = Array.isArray(choice.accept) ? choice.accept.join(',') : choice.accept;
  if (choice.capture) input.setAttribute('capture', choice.capture);

  return new Promise((resolve, reject) => {
    let afterFocus: ReturnType<typeof setTimeout> | undefined;
    const chosen = () => [...(input.files ?? [])];
    const clear = () => {
      clearTimeout(afterFocus);
      window.removeEventListener('focus', onFocus);
      input.remove();
    };
    const finish = (files: File[]) => {
      clear();
      resolve({ cancelled: files.length === 0, files });
    };
    // Not every browser reports a closed chooser; the returning focus does, a moment before "change".
    const onFocus = () => {
      clearTimeout(afterFocus);
      afterFocus = setTimeout(() => finish(chosen()), 250);
    };

    input.addEventListener('change', () => finish(chosen()));
    input.addEventListener('cancel', () => finish([]));
    window.addEventListener('focus', onFocus);
    document.body.append(input);
    try {
      input.click();
    } catch (error) {
      clear();
      reject(error);
    }
  });
}
