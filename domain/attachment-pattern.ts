import { foldText } from './search-text.ts';

/** What the names of attachments have in common that go to the accountant. */
export type AttachmentPattern = { filename_contains: string; extension: string };

export const fitsPattern = (filename: string, { filename_contains: part, extension }: AttachmentPattern) =>
  foldText(filename).includes(foldText(part)) &&
  filename.toLowerCase().endsWith(`.${extension.toLowerCase().replace(/^\./, '')}`);
