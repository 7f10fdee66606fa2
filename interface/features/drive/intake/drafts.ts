import { localDay } from '#core/format.ts';

/** What the archive is told of a file. */
export type ArchiveDocumentDraft = {
  name: string;
  /** The id of its document type. */
  type: string | null;
  date: string;
  /** In months; 0 takes the period of its type. */
  duration: number;
  file: File;
  originalName: string;
  /** Takes part in the run. */
  included: boolean;
  /** The same over all tries: a lost answer doubles nothing. */
  operationId: string;
};

export const toDraft = (file: File): ArchiveDocumentDraft => ({
  name: file.name.replace(/\.[^./]+$/, ''),
  type: null,
  date: localDay(),
  duration: 0,
  file,
  originalName: file.name,
  included: true,
  operationId: crypto.randomUUID()
});

export const lacksMetadata = ({ name, type, date }: ArchiveDocumentDraft) => !name.trim() || !type || !date;
