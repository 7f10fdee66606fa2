import type { EmailMessage, MailPerson } from '#contract/email.ts';

/** The message that is answered, and who gets the answer. */
export type AnsweredMessage = {
  messageId: string;
  inboxId: string;
  recipients: MailPerson[];
  /** Who else has got that message, where the answer is for all. */
  cc: MailPerson[];
  from: string;
  from_name: string;
  subject: string;
  thread_id: string;
};

/** One message that is being written. */
export type ComposerEntry = {
  id: string;
  mode: 'compose' | 'reply' | 'forward';
  /** The mailbox that sends it. */
  inboxId: string;
  /** Empty for what isn't stored yet. */
  draftId: string;
  replyTo?: AnsweredMessage;
  forwarded?: Pick<EmailMessage, 'id' | 'subject'>;
  /** What the workspace bar calls it. */
  title: string;
  /** Nobody has written anything yet. */
  isBlank: boolean;
};

/** A draft was stored, discarded or sent. */
export type DraftChangeNotice = { draftId: string; inboxId: string; deleted?: true; sent?: true };

type Start = Partial<ComposerEntry> & Pick<ComposerEntry, 'mode' | 'inboxId'>;

/** The messages that are being written beside the pages: one is in sight, the others wait in the workspace bar. */
class ComposerStore {
  entries = $state.raw<ComposerEntry[]>([]);
  activeId = $state('');
  readonly minimized = $derived(this.entries.filter(({ id }) => id !== this.activeId));
  /** Whoever shows drafts loads them again. */
  lastChange = $state.raw<DraftChangeNotice>();

  /** Who presses twice gets one. */
  openCompose = ({ inboxId }: { inboxId: string }) => {
    const blank = this.entries.find((entry) => entry.isBlank && entry.inboxId === inboxId);
    if (blank) this.restore(blank.id);
    else this.#open({ mode: 'compose', inboxId, isBlank: true });
  };

  openDraft(draftId: string, { inboxId }: { inboxId: string }) {
    const known = this.entries.find((entry) => entry.draftId === draftId);
    if (known) this.restore(known.id);
    else this.#open({ mode: 'compose', inboxId, draftId });
  }

  /** Who presses twice goes on with the answer that he has begun. */
  openReply({ inboxId, replyTo }: { inboxId: string; replyTo: AnsweredMessage }) {
    const isForAll = replyTo.cc.length > 0;
    const begun = this.entries.find(
      ({ replyTo: known }) => known?.messageId === replyTo.messageId && known.cc.length > 0 === isForAll
    );
    if (begun) this.restore(begun.id);
    else this.#open({ mode: 'reply', inboxId, replyTo });
  }

  openForward({ inboxId, message }: { inboxId: string; message: Pick<EmailMessage, 'id' | 'subject'> }) {
    const begun = this.entries.find(({ forwarded }) => forwarded?.id === message.id);
    if (begun) this.restore(begun.id);
    else this.#open({ mode: 'forward', inboxId, forwarded: message });
  }

  #open(start: Start) {
    const entry = { id: crypto.randomUUID(), draftId: '', title: '', isBlank: false, ...start };
    this.entries = [...this.entries, entry];
    this.activeId = entry.id;
  }

  minimize = () => (this.activeId = '');
  restore = (id: string) => (this.activeId = id);

  updateComposerState(
    id: string,
    change: Partial<Pick<ComposerEntry, 'mode' | 'draftId' | 'title' | 'isBlank'>>
  ) {
    this.entries = this.entries.map((entry) => (entry.id === id ? { ...entry, ...change } : entry));
  }

  closeComposer(id: string) {
    this.entries = this.entries.filter((entry) => entry.id !== id);
    if (this.activeId === id) this.activeId = '';
  }

  notifyDraftChanged(notice: DraftChangeNotice) {
    this.lastChange = notice;
  }

  clear = () => {
    this.entries = [];
    this.activeId = '';
  };
}

export const composerStore = new ComposerStore();
