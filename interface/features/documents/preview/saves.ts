import { isAxiosError } from 'axios';
import { renameDriveNode, type DriveNode } from '#contract/drive.ts';
import { downloadDriveNode, openEditSession, saveNodeContent as saveContent } from '#contract/drive-files.ts';
import { codeOf, failureReason } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import type { DocumentRecord } from '../record.ts';
import { nodeIdOf } from './content.ts';

export type ContentEditSession = { contentRevision: string; node: DriveNode };
export type ContentSaveRequest = {
  nodeId: string;
  file: File;
  /** The revision on which the new content is based. */
  expectedRevision: string;
  operationId: string;
};
/** Enough for a line of 30 kB a second; what takes longer has got stuck, and its editor must be able to try again. */
export const timeLimitFor = (size: number) => 60_000 + size / 30;

type SavedContent = { contentRevision: string; node: DriveNode; warning?: string };

/** Why the drive doesn't take a document. */
export const storingFailures = {
  REVISION_CONFLICT: 'errors.contentRevisionConflict',
  IN_TRASH: 'drive.refusals.inTrash',
  NOT_FOUND: 'drive.refusals.gone',
  PROTECTED_DRIVE: 'drive.readOnlyDrive',
  STORAGE_FULL: 'drive.refusals.storageFull',
  DISK_FULL: 'errors.diskFull'
} as const;

export const isRevisionConflict = (error: unknown) => codeOf(error) === 'REVISION_CONFLICT';

export const makeContentOperationId = (tag: string) => `${tag}-${crypto.randomUUID()}`;

export async function acquireContentEditSession(nodeId: string): Promise<ContentEditSession> {
  const { content_revision: contentRevision, node } = await apiClient.call(openEditSession, {
    params: { nodeId }
  });
  return { contentRevision, node };
}

/** What an edit, a signature or a renewal starts from: never bytes that were loaded before its session. */
export async function readSessionContent(nodeId: string, { contentRevision, node }: ContentEditSession) {
  const content = await apiClient.call(downloadDriveNode, {
    params: { nodeId },
    query: { expected_revision: contentRevision }
  });
  return new File([content], node.name, { type: node.mime_type });
}

/** Refused with the code "REVISION_CONFLICT" when the file has other content by now. */
export async function saveNodeContent(request: ContentSaveRequest): Promise<SavedContent> {
  const { nodeId, file, expectedRevision, operationId } = request;
  const { content_revision, node, warning } = await apiClient.call(saveContent, {
    params: { nodeId },
    body: { expected_revision: expectedRevision, operation_id: operationId },
    files: { file },
    timeout: timeLimitFor(file.size)
  });
  return { contentRevision: content_revision, node, warning };
}

/** A PDF that the user opened from his own computer goes back to its place there. Answers its name from now on. */
export async function putBack(viewerId: string, file: File) {
  const buffer = new Uint8Array(await file.arrayBuffer());
  const result = await platformProvider.handedOver.saveViewerFile({ id: viewerId, buffer });
  if (result === 'success') return file.name;
  if (typeof result === 'object') return result.savedAs;
  if (result === 'cancelled') throw new DOMException('No place was chosen', 'AbortError');
  const code = ({ changed: 'REVISION_CONFLICT', full: 'DISK_FULL', failed: undefined } as const)[result];
  const text = code ? storingFailures[code] : 'errors.savingDocument';
  throw Object.assign(new Error(translate(text)), code && { code });
}

/** The edit session that a panel holds, and the saves under it. */
export class ContentSaves {
  #held?: { nodeId: string; expectedRevision: string };
  /** Its answer got lost: the service may have stored it, and knows it again by its operation id. */
  #unanswered?: ContentSaveRequest;

  hold(nodeId: string, { contentRevision }: ContentEditSession) {
    this.#held = { nodeId, expectedRevision: contentRevision };
    this.#unanswered = undefined;
  }

  drop() {
    this.#held = undefined;
    this.#unanswered = undefined;
  }

  async saveEditedContent(item: DocumentRecord, file: File, tag: string): Promise<SavedContent> {
    const nodeId = nodeIdOf(item);
    const held = this.#held;
    if (!nodeId || held?.nodeId !== nodeId)
      throw new Error(translate('errors.contentEditSessionUnavailable'));
    try {
      const unanswered = this.#unanswered;
      if (unanswered) {
        // Else the user would conflict with himself. What he typed since then is a save of its own.
        const saved = await this.#send(held, unanswered);
        if (await isSame(unanswered.file, file)) return saved;
      }
      const { expectedRevision } = held;
      return await this.#send(held, {
        nodeId,
        file,
        expectedRevision,
        operationId: makeContentOperationId(tag)
      });
    } catch (error) {
      const code = codeOf(error);
      if (code === 'REVISION_CONFLICT' && this.#held === held) this.drop();
      throw Object.assign(new Error(failureReason(error, storingFailures), { cause: error }), { code });
    }
  }

  /** Changes the session that the save began with; the panel may hold another one by the time of the answer. */
  async #send(held: { expectedRevision: string }, request: ContentSaveRequest) {
    try {
      const saved = await saveNodeContent(request);
      held.expectedRevision = saved.contentRevision;
      if (this.#held === held) this.#unanswered = undefined;
      if (saved.warning)
        console.warn('[DocumentPreview] Content saved with follow-up warning:', saved.warning);
      return saved;
    } catch (error) {
      const hasRefused = isAxiosError<{ code?: string } | undefined>(error) && error.response?.data?.code;
      if (this.#held === held) this.#unanswered = hasRefused ? undefined : request;
      throw error;
    }
  }
}

async function isSame(one: Blob, other: Blob) {
  if (one.size !== other.size) return false;
  const [bytes, others] = await Promise.all(
    [one, other].map(async (file) => new Uint8Array(await file.arrayBuffer()))
  );
  return bytes!.every((byte, place) => byte === others![place]);
}

const modernNames = [
  [/\.(doc|odt|rtf)$/i, 'word', '.docx'],
  [/\.(xls|ods)$/i, 'excel', '.xlsx']
] as const;

/** Editors write today's formats: a file of an old one gets the name that fits what it holds by now. */
export async function renameToModernFormat(node: DriveNode, kind: string): Promise<DriveNode | undefined> {
  const [ending, , extension] = modernNames.find(([old, of]) => of === kind && old.test(node.name)) ?? [];
  if (!ending) return;
  const rename = async (name: string) =>
    (await apiClient.call(renameDriveNode, { params: { nodeId: node.id }, body: { name } })).node;
  const name = node.name.replace(ending, extension!);
  try {
    return await rename(name);
  } catch (error) {
    const conflict = isAxiosError<{ code?: string; suggested_name?: string }>(error)
      ? error.response?.data
      : undefined;
    if (conflict?.code !== 'NAME_TAKEN') throw error;
    return rename(conflict.suggested_name ?? name.replace(/(\.\w+)$/, ` ${Date.now()}$1`));
  }
}
