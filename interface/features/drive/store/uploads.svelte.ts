import { isAxiosError } from 'axios';
import { createDriveFolder, type DriveNode, type NameConflict } from '#contract/drive.ts';
import { checkDriveUpload, uploadDriveFile, type DriveUploadFields } from '#contract/drive-files.ts';
import { failureReason, isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { signedInUser } from '#core/tokens.svelte.ts';
import type { FoundFile, FoundFiles } from './dropped-files.ts';
import { driveFailures } from './failures.ts';
import { createUploadRetry, pause, waitForOnline } from './upload-retry.ts';

export type UploadConflictResolution = NameConflict['allowed_resolutions'][number];

/** A folder that takes files, and its name for the questions about them. */
export type UploadTarget = { id: string; name: string };

/** One file on its way into the drive. */
export class DriveUpload {
  readonly id = crypto.randomUUID();
  readonly file: File;
  /** The folder below the target, as it was dropped. */
  readonly folder: string;
  readonly target: UploadTarget;
  /** Of the bytes, from 0 to 1. */
  progress = $state(0);
  /** Waits for the network or the service. */
  paused = $state(false);
  /** Goes on by itself once they are back. */
  resumable = $state(false);
  error = $state<string>();
  /** When a busy service takes it. */
  waitUntil = $state<number>();
  conflict?: NameConflict;
  choice: Partial<DriveUploadFields> = {};
  stop = new AbortController();
  /** The service has said that it would take it; asked again after a lost answer, it might find the file itself. */
  isAnnounced = false;
  /** The same over all tries of one wish: a lost answer doubles nothing. */
  operationId = crypto.randomUUID();

  constructor({ file, folder }: FoundFile, target: UploadTarget) {
    this.file = file;
    this.folder = folder;
    this.target = target;
  }
}

type UploadConflictPrompt = { id: string; uploads: DriveUpload[]; conflicts: NameConflict[] };

const atOnce = 4;
/** Over a minute in all: so long a service may be away while it starts anew. */
const pausesAfterLoss = [1000, 2000, 4000, 8000, 15_000, 15_000, 15_000, 15_000];
/** Larger files are asked about first, so that nobody waits an hour to hear that the name is taken. */
const announcedSize = 8 * 1024 * 1024;
/** A question waits for others of its kind, but not for a film that takes an hour. */
const quietTime = 3000;

/** Whether an answer may be given for all of the conflicts at once. */
export function canResolveConflicts(conflicts: NameConflict[], resolution: UploadConflictResolution) {
  if (conflicts.length === 0) return false;
  if (!conflicts.every((conflict) => conflict.allowed_resolutions.includes(resolution))) return false;
  if (resolution !== 'overwrite') return true;
  const ids = conflicts.map((conflict) => conflict.existing_node?.id ?? '');
  return (
    ids.every(Boolean) &&
    conflicts.every((conflict) => conflict.content_revision.trim()) &&
    new Set(ids).size === ids.length
  );
}

/** All uploads of this window. They go on while the user works elsewhere, in the company where they began. */
export class DriveUploads {
  running = $state.raw<DriveUpload[]>([]);
  waiting = $state.raw<DriveUpload[]>([]);
  /** Failed, and can be tried again. */
  failed = $state.raw<DriveUpload[]>([]);
  /** Met a file of the same name. */
  #asking = $state.raw<DriveUpload[]>([]);
  conflict = $state.raw<UploadConflictPrompt | null>(null);
  /** Since the panel was last empty. */
  total = $state(0);
  done = $state(0);
  /** Hear what has arrived, several files at once. */
  readonly arrivals = new Set<(arrived: { node: DriveNode; upload: DriveUpload }[]) => void>();

  readonly all = $derived([...this.failed, ...this.running, ...this.waiting]);
  readonly isActive = $derived(this.running.length + this.waiting.length + this.#asking.length > 0);

  readonly #retry = createUploadRetry();
  #user = '';
  #arrived: { node: DriveNode; upload: DriveUpload }[] = [];
  #arrivalTimer?: ReturnType<typeof setTimeout>;
  #questionTimer?: ReturnType<typeof setTimeout>;

  add({ files, emptyFolders }: FoundFiles, target: UploadTarget) {
    // The panel, which watches for another user, may come only after the first files.
    this.belongTo(signedInUser());
    if (!this.isActive && this.failed.length === 0) this.total = this.done = 0;
    const added = files.map((found) => new DriveUpload(found, target));
    this.total += added.length;
    this.waiting = [...this.waiting, ...added];
    this.#startNext();
    return Promise.all(emptyFolders.map((path) => makeFolders(path, target.id)));
  }

  retry(upload: DriveUpload) {
    if (!this.failed.includes(upload)) return;
    this.failed = this.failed.filter((other) => other !== upload);
    this.#enqueue([upload]);
  }

  /** The network or the service is back. */
  resume() {
    for (const upload of this.failed) if (upload.resumable) this.retry(upload);
  }

  cancel = (upload: DriveUpload) => this.#forget([upload]);

  belongTo(user: string) {
    if (user !== this.#user) this.dismiss();
    this.#user = user;
  }

  /** Takes away what the panel shows: with the files that are still on their way. */
  dismiss() {
    for (const upload of [...this.all, ...this.#asking]) upload.stop.abort();
    clearTimeout(this.#questionTimer);
    this.running = this.waiting = this.failed = this.#asking = [];
    this.conflict = null;
    this.total = this.done = 0;
  }

  /** Answers the question about all its files; false when it is no longer the one that is asked. */
  resolveConflict(id: string, resolution: UploadConflictResolution) {
    const question = this.conflict;
    if (question?.id !== id) return false;
    if (resolution !== 'cancel' && !canResolveConflicts(question.conflicts, resolution)) return false;
    this.conflict = null;
    if (resolution === 'cancel') this.#forget(question.uploads);
    else {
      for (const upload of question.uploads) {
        upload.choice = fieldsFor(resolution, upload.conflict!);
        upload.operationId = crypto.randomUUID();
      }
      this.#asking = this.#asking.filter((upload) => !question.uploads.includes(upload));
      this.#enqueue(question.uploads);
    }
    this.#askSoon();
    return true;
  }

  #enqueue(uploads: DriveUpload[]) {
    for (const upload of uploads) {
      upload.stop = new AbortController();
      upload.error = undefined;
      upload.resumable = upload.paused = false;
      upload.progress = 0;
    }
    this.waiting = [...this.waiting, ...uploads];
    this.#startNext();
  }

  #forget(uploads: DriveUpload[]) {
    for (const { stop } of uploads) stop.abort();
    const gone = new Set(uploads);
    const remains = (upload: DriveUpload) => !gone.has(upload);
    this.running = this.running.filter(remains);
    this.waiting = this.waiting.filter(remains);
    this.failed = this.failed.filter(remains);
    this.#asking = this.#asking.filter(remains);
    this.total -= uploads.length;
    this.#startNext();
  }

  #startNext() {
    const next = this.waiting.slice(0, Math.max(0, atOnce - this.running.length));
    if (next.length === 0) return;
    this.waiting = this.waiting.slice(next.length);
    this.running = [...this.running, ...next];
    for (const upload of next) void this.#run(upload);
  }

  async #run(upload: DriveUpload) {
    const { signal } = upload.stop;
    try {
      const { node } = await this.#retry(() => this.#send(upload, signal), {
        signal,
        onWait: (until) => (upload.waitUntil = until),
        onResume: () => (upload.waitUntil = undefined)
      });
      if (signal.aborted) return;
      this.done += 1;
      this.#arrived.push({ node, upload });
      if (!this.#arrivalTimer) this.#arrivalTimer = setTimeout(() => this.#tellArrivals(), 300);
    } catch (error) {
      if (signal.aborted || isCancelled(error)) return;
      const conflict = conflictOf(error);
      upload.conflict = conflict;
      if (conflict) this.#asking = [...this.#asking, upload];
      else this.#fail(upload, error);
    }
    this.running = this.running.filter((other) => other !== upload);
    this.#startNext();
    this.#askSoon();
  }

  /** A lost connection is waited for; what was sent with the same id isn't stored twice. */
  async #send(upload: DriveUpload, signal: AbortSignal) {
    for (let losses = 0; ; losses += 1) {
      const isOnline = await waitForOnline(upload);
      signal.throwIfAborted();
      try {
        await announce(upload, signal);
        const answer = await apiClient.call(uploadDriveFile, {
          params: { nodeId: upload.target.id },
          body: {
            conflict_action: 'prompt',
            ...upload.choice,
            operation_id: upload.operationId,
            ...(upload.folder && { folder_path: upload.folder })
          },
          files: { file: upload.file },
          signal,
          skipErrorReportPrompt: true,
          onUploadProgress: ({ progress = 0 }) => {
            upload.paused = upload.resumable = false;
            upload.progress = progress;
          }
        });
        upload.paused = upload.resumable = false;
        return answer;
      } catch (error) {
        if (!isLost(error)) throw error;
        await refuseUnreadable(upload.file);
        const delay = pausesAfterLoss[losses];
        if (!isOnline || delay === undefined) throw error;
        upload.paused = upload.resumable = true;
        await pause(delay, signal);
        signal.throwIfAborted();
      }
    }
  }

  #fail(upload: DriveUpload, error: unknown) {
    upload.error = failureReason(error, driveFailures);
    upload.resumable = isLost(error);
    upload.paused = false;
    this.failed = [...this.failed, upload];
    if (!isAxiosError<{ code?: string } | undefined>(error)) return;
    if (error.response?.data?.code !== 'STORAGE_FULL') return;
    // The others would only fail one after the other.
    for (const other of this.waiting) other.error = upload.error;
    this.failed = [...this.failed, ...this.waiting];
    this.waiting = [];
  }

  #tellArrivals() {
    const arrived = this.#arrived;
    this.#arrived = [];
    this.#arrivalTimer = undefined;
    for (const hear of this.arrivals) hear(arrived);
  }

  #askSoon() {
    clearTimeout(this.#questionTimer);
    if (this.#asking.length === 0 || this.conflict) return;
    const isThrough = this.running.length + this.waiting.length === 0;
    this.#questionTimer = setTimeout(() => this.#ask(), isThrough ? 0 : quietTime);
  }

  #ask() {
    const uploads = this.#asking;
    if (uploads.length === 0 || this.conflict) return;
    const conflicts = uploads.map((upload) => upload.conflict!);
    this.conflict = { id: crypto.randomUUID(), uploads, conflicts };
  }
}

function fieldsFor(
  resolution: 'overwrite' | 'keep_both',
  conflict: NameConflict
): Partial<DriveUploadFields> {
  if (resolution === 'keep_both') return { conflict_action: 'keep_both' };
  return {
    conflict_action: 'overwrite',
    expected_conflict_node_id: conflict.existing_node?.id ?? '',
    expected_conflict_revision: conflict.conflict_revision,
    expected_revision: conflict.content_revision
  };
}

export function conflictOf(error: unknown) {
  if (!isAxiosError<(NameConflict & { code?: string }) | undefined>(error)) return undefined;
  const answer = error.response?.data;
  return error.response?.status === 409 && answer?.code === 'NAME_TAKEN' ? answer : undefined;
}

async function announce(upload: DriveUpload, signal: AbortSignal) {
  const { file, folder, target } = upload;
  if (upload.isAnnounced || upload.choice.conflict_action || file.size < announcedSize) return;
  await apiClient.call(checkDriveUpload, {
    params: { nodeId: target.id },
    body: { name: file.name, size: file.size, ...(folder && { folder_path: folder }) },
    signal,
    skipErrorReportPrompt: true
  });
  upload.isAnnounced = true;
}

const isLost = (error: unknown) => isAxiosError(error) && !error.response && !isCancelled(error);

/** The browser calls it a lost connection, too, when the file has gone from the disk. */
async function refuseUnreadable(file: File) {
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch {
    throw Object.assign(new Error(`${file.name} can't be read`), { code: 'UNREADABLE_FILE' });
  }
}

/** Folders that hold no file, which would make them by itself. */
async function makeFolders(path: string, targetId: string) {
  let parentId = targetId;
  for (const name of path.split('/')) {
    try {
      const { node } = await apiClient.call(createDriveFolder, {
        params: { nodeId: parentId },
        body: { name, operation_id: crypto.randomUUID() }
      });
      parentId = node.id;
    } catch (error) {
      const existing = conflictOf(error)?.existing_node;
      if (!existing?.isDir) throw error;
      parentId = existing.id;
    }
  }
}

export const driveUploads = new DriveUploads();
