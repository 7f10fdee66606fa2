import { newDraft, type ArchiveDocumentDraft } from '#core/archiving.ts';

/** One of the files that were handed over. */
export type IntakeDraft = ArchiveDocumentDraft & {
  file: File;
  originalName: string;
  /** Takes part in the run. */
  included: boolean;
  /** The same over all tries: a lost answer doubles nothing. */
  operationId: string;
};

export const toDraft = (file: File): IntakeDraft => ({
  ...newDraft(file),
  file,
  originalName: file.name,
  included: true,
  operationId: crypto.randomUUID()
});

export const lacksMetadata = ({ name, type, date }: IntakeDraft) => !name.trim() || !type || !date;
