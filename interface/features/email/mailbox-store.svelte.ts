import { SvelteMap } from 'svelte/reactivity';
import { GrowingList, type ListPart } from '#components/table/growing-list.svelte.ts';
import {
  createEmailLabel,
  deleteEmailLabel,
  listEmailLabels,
  type EmailAttachment,
  type EmailLabel,
  type EmailMessage,
  type EmailMessageBody,
  type EmailThread
} from '#contract/email.ts';
import type { ListedEmailDraft } from '#contract/email-drafts.ts';
import type { EmailFolder, EmailInbox } from '#contract/email-inboxes.ts';
import { appEventBus } from '#core/app-events.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { failureText } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { isUnanswered } from '#core/operation.ts';
import { emailApi } from './api.ts';

/** What the list shows: a folder of one inbox, the same one of all own inboxes, or what colleagues have shared. */
export type MailPlace = {
  view: 'inbox' | 'unified' | 'shared';
  inboxId: string;
  folder: string;
  labelId: string;
};

/** A draft that is written here stands among the threads and opens where it is written. */
export type MailRow = EmailThread & { draft?: ListedEmailDraft };

export type BodyCacheEntry = EmailMessageBody & {
  status: 'loading' | 'success' | 'error';
  error: string | null;
};

const noBody: EmailMessageBody = { body_html: '', body_text: '', truncated: false, body_size: 0 };

type ReadState = { threadUnread: number; messageRead: Map<string, boolean> };
type PendingReadWrite = {
  desiredRead: boolean;
  /** What the service has taken last, or what it had before. */
  confirmed: boolean | ReadState;
  completion: Promise<void>;
};

const pageLength = 50;
const longestPage = 100;
/** Texts of messages may be long, and most are read once. */
const keptBodies = 40;

/** The mailbox as the page shows it. Each answer is dropped that comes after the user has moved on. */
export class MailboxStore {
  /** The user's own; none until they are known. */
  inboxes = $state.raw<EmailInbox[]>();
  folders = $state.raw<EmailFolder[]>([]);
  labels = $state.raw<EmailLabel[]>([]);
  sharedTotal = $state(0);

  place = $state.raw<MailPlace>({ view: 'inbox', inboxId: '', folder: 'inbox', labelId: '' });
  searchQuery = $state('');
  readonly list = new GrowingList<MailRow>({ load: (from, signal) => this.#readPart(from, signal) });

  /** Where in the list the thread lay that was put away last; -1 once the list has gone on from there. */
  clearedPlace = $state(-1);

  openThreadId = $state<string | null>(null);
  /** Of the open thread, the newest last. */
  messages = $state.raw<EmailMessage[]>([]);
  loadingMessages = $state(false);
  /** By message, those read last at the end. */
  readonly bodies = new SvelteMap<string, BodyCacheEntry>();

  /** The inbox in which the user is, also while he looks at several. */
  readonly activeInbox = $derived(
    this.inboxes?.find(({ id }) => id === this.place.inboxId) ?? this.inboxes?.[0]
  );

  #opening = new AbortController();
  #generation = 0;
  /** Raised by each change of read marks: numbers that were asked for before are out of date. */
  #readVersion = 0;
  readonly #readWrites = new Map<string, PendingReadWrite>();
  readonly #bodyLoads = new Map<string, Promise<BodyCacheEntry | undefined>>();

  /** For another company, or when the page is left. */
  reset() {
    this.#generation += 1;
    this.#readVersion += 1;
    this.#readWrites.clear();
    this.#bodyLoads.clear();
    this.bodies.clear();
    this.list.stop();
    this.#startList();
    this.closeThread();
    this.inboxes = undefined;
    this.folders = [];
    this.labels = [];
    this.searchQuery = '';
  }

  /** Another reader's thread can be looked at, and nothing more. */
  isOwn = (inboxId: string) => Boolean(this.inboxes?.some(({ id }) => id === inboxId));

  // ---- Inboxes, folders, labels

  async loadInboxes(signal?: AbortSignal): Promise<void> {
    const version = this.#readVersion;
    const generation = this.#generation;
    const mayHaveOwn = coreApi.hasPermission('email-access');
    const [{ inboxes }, shared] = await Promise.all([
      mayHaveOwn ? emailApi.listInboxes({ signal }) : { inboxes: [] },
      // Nobody shares mail with support staff.
      coreApi.getCompany()?.families
        ? undefined
        : emailApi.listSharedThreads({ limit: 1 }, { signal }).catch(() => undefined)
    ]);
    if (signal?.aborted || generation !== this.#generation) return;
    if (version !== this.#readVersion && this.inboxes) return this.loadInboxes(signal);
    this.inboxes = inboxes;
    this.sharedTotal = shared?.total ?? 0;
  }

  async loadFolders(signal?: AbortSignal) {
    const inbox = this.activeInbox;
    if (!inbox) return;
    const [folders, labels] = await Promise.all([
      emailApi.listFolders(inbox.id, { signal }),
      apiClient.call(listEmailLabels, { signal })
    ]);
    if (signal?.aborted || inbox.id !== this.activeInbox?.id) return;
    this.folders = folders;
    this.labels = labels;
  }

  async createLabel(name: string, operationId: string) {
    const label = await apiClient.call(createEmailLabel, { body: { name, operation_id: operationId } });
    this.labels = [...this.labels.filter(({ id }) => id !== label.id), label];
    return label;
  }

  async deleteLabel({ id, name }: EmailLabel) {
    await apiClient.call(deleteEmailLabel, { params: { emailLabelId: id } });
    this.labels = this.labels.filter((label) => label.id !== id);
    this.list.rows = this.list.rows.map((row) => ({
      ...row,
      labels: row.labels.filter((label) => label !== name)
    }));
  }

  // ---- The list

  async loadThreads(place: MailPlace) {
    this.place = place;
    this.#startList();
    await this.list.load();
  }

  /** An empty text ends the search. */
  async search(query: string) {
    this.searchQuery = query;
    this.#startList();
    await this.list.load();
  }

  #startList() {
    this.list.rows = [];
    this.list.isLoading = true;
  }

  /** What came since; the reader keeps his place, and hears nothing when it fails. */
  async refresh() {
    // Both would begin anew what the user has just asked for.
    if (this.list.isLoading || this.list.isLoadingMore) return;
    const generation = this.#generation;
    await Promise.all([
      this.list.load({ quietly: true }),
      this.loadInboxes().catch(() => {}),
      this.loadFolders().catch(() => {})
    ]);
    if (generation === this.#generation) await this.#refreshMessages().catch(() => {});
  }

  async refreshDrafts() {
    if (this.place.folder === 'drafts') await this.refresh();
    // The menu counts them.
    else await this.loadFolders().catch(() => {});
  }

  async #readPart(from: string | undefined, signal: AbortSignal): Promise<ListPart<MailRow, string>> {
    const version = this.#readVersion;
    // A reload reads as much as is shown.
    const wanted = from ? pageLength : Math.max(pageLength, this.list.rows.length);
    const rows = from ? [] : await this.#readDrafts(signal);
    const known = new Set<string>();
    let next: string | null | undefined = from;
    do {
      const limit = Math.min(longestPage, wanted - known.size);
      const page = await this.#readPage({ limit, cursor: next }, signal);
      const isNew = page.threads.filter(({ id }) => !known.has(id));
      for (const { id } of isNew) known.add(id);
      rows.push(...isNew);
      next = isNew.length > 0 ? page.next_cursor : null;
    } while (next && known.size < wanted && !signal.aborted);
    if (version !== this.#readVersion && !signal.aborted) return this.#readPart(from, signal);
    if (rows.some(({ draft }) => draft))
      rows.sort((a, b) => Date.parse(b.last_message_at) - Date.parse(a.last_message_at));
    return { rows: rows.map((row) => this.#asWished(row)), next: next ?? null };
  }

  #readPage(part: { limit: number; cursor?: string }, signal: AbortSignal) {
    const { view, inboxId, folder, labelId } = this.place;
    const query = { ...part, q: this.searchQuery.trim() || undefined };
    if (view === 'shared') return emailApi.listSharedThreads(query, { signal });
    // Who searches looks in the whole inbox, but for what was thrown away.
    const isWhole = labelId || (query.q && folder !== 'trash' && folder !== 'junk');
    const inFolder = isWhole ? {} : { folder };
    if (view === 'unified') return emailApi.listUnifiedThreads({ ...query, ...inFolder }, { signal });
    return emailApi.listThreads(inboxId, { ...query, ...inFolder, label: labelId || undefined }, { signal });
  }

  async #readDrafts(signal: AbortSignal): Promise<MailRow[]> {
    const { view, inboxId, folder, labelId } = this.place;
    if (folder !== 'drafts' || view === 'shared' || labelId || this.searchQuery.trim()) return [];
    const drafts = await emailApi.listDrafts(view === 'inbox' ? { inboxId } : {}, { signal });
    return drafts.map(toDraftThread);
  }

  #changeRow(threadId: string, change: Partial<MailRow>) {
    this.list.rows = this.list.rows.map((row) => (row.id === threadId ? { ...row, ...change } : row));
  }

  markShared = (threadId: string, isShared: boolean) => this.#changeRow(threadId, { is_shared: isShared });

  #rowOf = (threadId: string) => this.list.rows.find(({ id }) => id === threadId);

  /** Takes a thread to another folder, at the provider, too. */
  async moveThread(threadId: string, folder: 'inbox' | 'archive' | 'junk' | 'trash') {
    await emailApi.moveThread(threadId, folder).catch((error: unknown) => {
      // It may lie there already; moved again, it stays.
      if (isUnanswered(error)) return emailApi.moveThread(threadId, folder);
      throw error;
    });
    const { view, folder: shown } = this.place;
    // What a search or a label shows stays found wherever it lies, but for spam and trash.
    const staysShown = folder !== 'junk' && folder !== 'trash' && (this.searchQuery || this.place.labelId);
    if (view !== 'shared' && shown !== folder && !staysShown)
      this.list.rows = this.list.rows.filter(({ id }) => id !== threadId);
    void this.loadInboxes().catch(() => {});
    // The navigation counts what waits in the inboxes.
    appEventBus.publish('email:read');
  }

  // ---- The open thread

  async openThread(threadId: string, { markRead = true } = {}) {
    this.closeThread();
    const { signal } = this.#opening;
    this.openThreadId = threadId;
    this.loadingMessages = true;
    try {
      await this.#readMessages(threadId, signal);
      if (signal.aborted) return;
      if (markRead && this.messages.some(({ is_read }) => !is_read))
        this.markThreadRead(threadId).catch(() => {});
    } catch (error) {
      if (signal.aborted) return;
      this.closeThread();
      throw error;
    }
    this.loadingMessages = false;
  }

  /** The newest one is read first, so its body comes along. */
  async #readMessages(threadId: string, signal: AbortSignal) {
    const { messages, last_message_body: body } = await emailApi.getThreadMessages(threadId, { signal });
    if (signal.aborted) return;
    this.messages = messages;
    const newest = messages.at(-1);
    if (body && newest?.id === body.message_id)
      this.#keepBody(newest.id, { ...body, status: 'success', error: null });
    else if (newest) void this.loadBody(newest.id);
  }

  closeThread() {
    this.#opening.abort();
    this.#opening = new AbortController();
    this.openThreadId = null;
    this.messages = [];
    this.loadingMessages = false;
  }

  /** An answer that came meanwhile joins the conversation. */
  async #refreshMessages() {
    const { openThreadId: threadId } = this;
    if (!threadId || this.loadingMessages) return;
    const known = this.#rowOf(threadId);
    if (!known || known.message_count === this.messages.length) return;
    await this.#readMessages(threadId, this.#opening.signal);
  }

  /** What failed stays so until somebody asks again by `force`. */
  loadBody(messageId: string, { force = false } = {}): Promise<BodyCacheEntry | undefined> {
    const known = this.bodies.get(messageId);
    if (!force) {
      const running = this.#bodyLoads.get(messageId);
      if (running) return running;
      if (known) {
        this.#keepBody(messageId, known);
        return Promise.resolve(known);
      }
    }
    this.#keepBody(messageId, { ...noBody, ...known, status: 'loading', error: null });
    const load = this.#readBody(messageId).finally(() => {
      if (this.#bodyLoads.get(messageId) === load) this.#bodyLoads.delete(messageId);
    });
    this.#bodyLoads.set(messageId, load);
    return load;
  }

  async #readBody(messageId: string) {
    const generation = this.#generation;
    let entry: BodyCacheEntry;
    try {
      entry = { ...(await emailApi.getMessageBody(messageId)), status: 'success', error: null };
    } catch (error) {
      const cause = error instanceof Error ? error.cause : error;
      entry = { ...noBody, status: 'error', error: failureText(cause) };
    }
    if (generation !== this.#generation) return;
    const known = this.bodies.get(messageId);
    // Of two loads the one that succeeded counts, whichever ends last.
    if (entry.status === 'error' && known?.status === 'success') return known;
    this.#keepBody(messageId, entry);
    return entry;
  }

  #keepBody(messageId: string, entry: BodyCacheEntry) {
    this.bodies.delete(messageId);
    this.bodies.set(messageId, entry);
    const inUse = new Set(this.messages.map(({ id }) => id));
    for (const id of [...this.bodies.keys()]) {
      if (this.bodies.size <= keptBodies) return;
      if (!inUse.has(id) && id !== messageId) this.bodies.delete(id);
    }
  }

  changeAttachment(attachmentId: string, change: Partial<EmailAttachment>) {
    this.messages = this.messages.map((message) => ({
      ...message,
      attachments: message.attachments.map((file) =>
        file.attachment_id === attachmentId ? { ...file, ...change } : file
      )
    }));
  }

  // ---- Read marks and labels: they show at once, and are taken back when the service refuses

  /** Wishes that come while one is written are written after it; all callers wait for the last one. */
  markThreadRead(threadId: string, read = true): Promise<void> {
    const running = this.#readWrites.get(threadId);
    if (running) {
      running.desiredRead = read;
      this.#applyReadState(threadId, read);
      return running.completion;
    }
    const write: PendingReadWrite = {
      desiredRead: read,
      confirmed: this.#readStateOf(threadId),
      completion: Promise.resolve()
    };
    this.#readWrites.set(threadId, write);
    this.#applyReadState(threadId, read);
    write.completion = this.#writeReadState(threadId, write);
    return write.completion;
  }

  async #writeReadState(threadId: string, write: PendingReadWrite) {
    const generation = this.#generation;
    try {
      for (;;) {
        const read = write.desiredRead;
        try {
          await emailApi.setThreadRead(threadId, read);
          write.confirmed = read;
        } catch (error) {
          if (generation !== this.#generation) return;
          if (write.desiredRead === read) {
            this.#applyReadState(threadId, write.confirmed);
            throw error;
          }
        }
        if (generation !== this.#generation || write.desiredRead === read) return;
      }
    } finally {
      if (generation === this.#generation) {
        this.#readWrites.delete(threadId);
        this.#readVersion += 1;
        void Promise.all([this.loadInboxes(), this.loadFolders()]).catch(() => {});
        // The navigation counts what waits to be read.
        appEventBus.publish('email:read');
      }
    }
  }

  #readStateOf(threadId: string): ReadState {
    const messages = this.#messagesOf(threadId);
    return {
      threadUnread: this.#rowOf(threadId)?.unread_count ?? messages.filter(({ is_read }) => !is_read).length,
      messageRead: new Map(messages.map(({ id, is_read }) => [id, is_read]))
    };
  }

  #messagesOf = (threadId: string) => this.messages.filter(({ thread_id }) => thread_id === threadId);

  #applyReadState(threadId: string, state: boolean | ReadState) {
    const row = this.#rowOf(threadId);
    const { threadUnread: before } = this.#readStateOf(threadId);
    const isRead = (message: EmailMessage) =>
      typeof state === 'boolean' ? state || message.is_sent : state.messageRead.get(message.id);
    const messages = this.#messagesOf(threadId);
    const all = row?.message_count || messages.length;
    const after = typeof state === 'boolean' ? (state ? 0 : all) : state.threadUnread;
    this.#readVersion += 1;
    if (row) this.#changeRow(threadId, { unread_count: after });
    if (messages.length > 0)
      this.messages = this.messages.map((message) => ({
        ...message,
        is_read: isRead(message) ?? message.is_read
      }));
    const inboxId = row?.inbox_id ?? messages[0]?.inbox_id;
    this.inboxes = this.inboxes?.map((inbox) =>
      inbox.id === inboxId
        ? { ...inbox, unread_count: Math.max(0, inbox.unread_count + after - before) }
        : inbox
    );
  }

  /** A list that was read before the service took the mark. */
  #asWished(row: MailRow): MailRow {
    const write = this.#readWrites.get(row.id);
    return write ? { ...row, unread_count: write.desiredRead ? 0 : row.message_count } : row;
  }

  /** A thread carries one label at most; without one it carries none. */
  async assignLabel(threadId: string, labelId: string | null) {
    const name = this.labels.find(({ id }) => id === labelId)?.name ?? labelId;
    const labels = name ? [name] : [];
    const known = this.#rowOf(threadId)?.labels;
    this.#changeRow(threadId, { labels });
    try {
      await emailApi.setThreadLabels(threadId, labels, known);
    } catch (error) {
      // Unless he has chosen another one meanwhile.
      if (this.#rowOf(threadId)?.labels === labels) this.#changeRow(threadId, { labels: known ?? [] });
      throw error;
    }
  }
}

function toDraftThread(draft: ListedEmailDraft): MailRow {
  const participants = [...draft.to, ...draft.cc].filter(({ email }) => email);
  return {
    id: `application-draft:${draft.id}`,
    inbox_id: draft.inbox_id,
    subject: draft.subject,
    participants,
    last_message_from: participants[0]?.email ?? '',
    last_message_at: draft.updated_at,
    last_message_preview: draft.body_text.replace(/\s+/g, ' ').trim().slice(0, 220),
    unread_count: 0,
    message_count: 1,
    labels: [],
    has_attachments: draft.attachments.length + draft.drive_node_ids.length > 0,
    has_document: false,
    has_meeting: false,
    is_shared: false,
    draft
  };
}

export const mailboxStore = new MailboxStore();
