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
  document.body.append(link);
  link.click();
  link.remove();
  // The browser may first ask whether the site may save files, and reads the address only after the answer.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
  return 'success';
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
    const finish = (files: File[]) => {
      input.remove();
      resolve({ cancelled: files.length === 0, files });
    };
    // The window's returning focus says nothing: large files may be on their way for seconds after it.
    input.addEventListener('change', () => finish([...(input.files ?? [])]));
    input.addEventListener('cancel', () => finish([]));
    document.body.append(input);
    try {
      input.click();
    } catch (error) {
      input.remove();
      reject(error);
    }
  });
}
