import { archiveFile } from '#contract/archive.ts';
import type { StorageLocation } from '#contract/archive-types.ts';
import type { RetentionChoice } from '#domain/retention.ts';
import { localDay } from './format.ts';
import { apiClient } from './http.ts';
import { readOwn, writeOwn } from './own-storage.ts';

/** A document on its way into the archive. */
export type ArchiveDocumentDraft = {
  name: string;
  /** The id of its type: names repeat between groups. */
  type: string | null;
  date: string;
  /** How long it is kept; empty as its type says. */
  duration: RetentionChoice | '';
  /** None for what exists on paper only. */
  file: File | null;
  signed: boolean;
  certificate: string;
  /** The certificate's last moment, as 2027-03-01 10:20:30. */
  valid_until: string;
};

export const newDraft = (file: File | null = null): ArchiveDocumentDraft => ({
  name: file ? titleOf(file) : '',
  type: null,
  date: localDay(),
  duration: '',
  file,
  signed: false,
  certificate: '',
  valid_until: ''
});

export const titleOf = ({ name }: File) => name.replace(/(?!^)\.[^./]+$/, '');

/** The unit in which paper lies, and the place of that unit. */
export type StorageChoice = { location: string; storage: string };

export const noStorage: StorageChoice = { location: '', storage: '' };

/** With the id of an operation a lost answer doubles nothing. Without a storage unit the file itself is kept. */
export const archiveDocument = (draft: ArchiveDocumentDraft, storage: string, operationId: string) =>
  apiClient.call(archiveFile, {
    body: {
      name: draft.name.trim(),
      type_id: draft.type ?? '',
      date: draft.date,
      duration: draft.duration || undefined,
      storage_id: storage || undefined,
      ...(draft.signed && {
        signed: true,
        certificate: draft.certificate,
        valid_until: draft.valid_until
      }),
      operation_id: operationId
    },
    files: draft.file ? { file: draft.file } : {},
    skipErrorReportPrompt: true
  });

const storageKey = 'archiveStorage';
export const rememberStorage = (choice: StorageChoice) => writeOwn(storageKey, choice);

/** The only unit there is, else the one of the last time. */
export function usualStorage(
  places: readonly Pick<StorageLocation, 'id' | 'storages'>[],
  remembered: unknown = readOwn(storageKey)
): StorageChoice | undefined {
  const [only, ...others] = places;
  const named = only?.storages.filter(({ name }) => name) ?? [];
  if (only && others.length === 0 && named.length === 1) return { location: only.id, storage: named[0]!.id };
  const { location, storage } = (remembered ?? {}) as Partial<StorageChoice>;
  const isThere = places.some(
    ({ id, storages }) => id === location && storages.some((unit) => unit.id === storage)
  );
  return location && storage && isThere ? { location, storage } : undefined;
}
