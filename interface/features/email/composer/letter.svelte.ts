import { isAxiosError } from 'axios';
import { parseRecipients, writePerson } from '#components/recipients/parse-recipients.ts';
import {
  createEmailDraft,
  deleteDraftAttachment,
  deleteEmailDraft,
  getEmailDraft,
  mailAttachmentLimits,
  sendEmailDraft,
  updateEmailDraft,
  uploadDraftAttachment,
  type EmailDraft
} from '#contract/email-drafts.ts';
import { getEmailMessage, type MailPerson } from '#contract/email.ts';
import type { Answer, Body } from '#contract/endpoint.ts';
import { quoteStart, readSignatureSettings, splitQuote } from '#domain/email-frames.ts';
import { composerStore, type ComposerEntry } from '#core/composers.svelte.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { codeOf, failureReason, failureText, statusOf } from '#core/failures.ts';
import { formatSize } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { decodeJwtPayload, tokenStore } from '#core/tokens.svelte.ts';
import { emailApi, isSendOutcomeUnknown } from '../api.ts';
import { choices } from './choices.svelte.ts';
import { composerFailures } from './failures.ts';
import { toHtml, toPlainText } from './plain-text.ts';
import { quoteOf } from './quote.ts';

type Form = Omit<Body<typeof createEmailDraft>, 'operation_id'>;
type Version = { id: string; version: number };
export type DriveFile = { id: string; name: string; size: number; mime_type: string };

/** A file of this computer on its way into the draft. */
export type WaitingFile = {
  id: string;
  file: File;
  isUploading: boolean;
  error: string;
  operation: Operation<Version>;
};

export const recipientFields = ['to', 'cc', 'bcc'] as const;

const pause = 1000;
const pauseAfterFailure = 15_000;

/** Saved while somebody types, who reads below his letter what went wrong: a dialog would take his next words. */
const calls = {
  create: (body: Form & { operation_id: string }) =>
    apiClient.call(createEmailDraft, { body, skipErrorReportPrompt: true }),
  update: (id: string, body: Form & { version?: number; operation_id: string }) =>
    apiClient.call(updateEmailDraft, {
      params: { emailDraftId: id },
      body: { ...body, version: body.version ?? 0 },
      skipErrorReportPrompt: true
    })
};

/** Nobody knows whether the service has done it; asked again in the same words, it does nothing twice. */
const mayHaveArrived = (error: unknown) => isAxiosError(error) && !codeOf(error.response?.data);
/** What is stored now, where the service refuses to go on with an older version. */
const draftIn = (error: unknown) =>
  isAxiosError<{ draft?: EmailDraft } | undefined>(error) ? error.response?.data?.draft : undefined;

/** After a while the service answers also where the letter is still on its way. Asked again, it goes on waiting. */
async function untilSettled<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask();
  } catch (error) {
    const isOnItsWay =
      draftIn(error)?.send_state === 'sending' && isSendOutcomeUnknown({ code: codeOf(error) });
    if (!isOnItsWay) throw error;
    return untilSettled(ask);
  }
}

const contentOf = (draft: EmailDraft) =>
  JSON.stringify([
    draft.inbox_id,
    [draft.to, draft.cc, draft.bcc],
    draft.subject,
    draft.body_html,
    [draft.template_id, draft.signature_id],
    draft.drive_node_ids
  ]);

/**
 * A message while it is written. The service keeps it as a draft; all that changes the draft waits in one line, so each
 * step knows the version that the one before has left.
 */
export class Letter {
  readonly entry: ComposerEntry;
  mode = $state<ComposerEntry['mode']>('compose');
  inboxId = $state('');
  to = $state.raw<MailPerson[]>([]);
  cc = $state.raw<MailPerson[]>([]);
  bcc = $state.raw<MailPerson[]>([]);
  /** What was typed there and is no recipient yet. */
  typed = $state({ to: '', cc: '', bcc: '' });
  subject = $state('');
  body = $state('');
  /** The message below one's own words, as HTML. */
  quote = $state('');
  templateId = $state('');
  signatureId = $state('');
  driveFiles = $state.raw<DriveFile[]>([]);
  waitingFiles = $state.raw<WaitingFile[]>([]);

  /** False until a draft that is opened again has come. */
  isReady = $state(false);
  /** The draft as the service has it. */
  stored = $state.raw<EmailDraft>();
  /** What another window has made of it meanwhile. */
  conflict = $state.raw<EmailDraft>();
  /** What keeps the fields closed. */
  activity = $state<'' | 'loading' | 'sending' | 'discarding'>('');
  isSaving = $state(false);
  /** Why it isn't stored. */
  saveFault = $state('');
  /** Why it wasn't sent, or not opened. */
  fault = $state('');
  isQuoteMissing = $state(false);
  /** Of the forwarded message only a part goes out. */
  isOriginalCut = $state(false);
  isRecipientMissing = $state(false);
  /** The connection broke while it was sent: the same wish must be sent again, and nothing else. */
  isUnanswered = $state(false);
  /** Nobody knows whether the mail server has it. */
  isOutcomeUnknown = $state(false);

  /** The forwarded message goes along as a file, too, and the service hasn't added that yet. */
  #owesOriginal = $state(false);

  readonly form = $derived.by(() => this.#read());
  readonly #written = $derived(JSON.stringify(this.form));
  #saved = $state('');
  readonly #hasContent = $derived(
    [this.form.to, this.form.cc, this.form.bcc, this.driveFiles, this.waitingFiles].some(
      (list) => list.length > 0
    ) || Boolean(this.subject.trim() || this.body.trim())
  );
  readonly #isTextUnsaved = $derived(
    this.#owesOriginal || (this.#written !== this.#saved && (this.stored !== undefined || this.#hasContent))
  );
  readonly isUploading = $derived(this.waitingFiles.some((file) => file.isUploading));
  readonly hasFailedFile = $derived(this.waitingFiles.some((file) => file.error !== ''));
  readonly isBlank = $derived(this.isReady && !this.stored && !this.#hasContent);
  /** Something would be lost. */
  readonly isUnsaved = $derived(this.#isTextUnsaved || this.waitingFiles.length > 0);
  /** What stands in a field for recipients and is no address can't be stored. */
  readonly hasLooseWords = $derived(
    recipientFields.some((field) => parseRecipients(this.typed[field]).invalid.length > 0)
  );
  readonly isLocked = $derived(this.activity !== '' || this.isUnanswered || this.isOutcomeUnknown);
  readonly title = $derived(this.subject.trim() || translate(`email.composer.titles.${this.mode}`));

  /** The message that stands below this one, once it has come. */
  #originalId: string | undefined;
  #replyId: string | undefined;
  #forwardId: string | undefined;
  #awaitsOriginal = $state(false);
  /** Not all that it says can always stand here. */
  #isQuoteWhole = true;
  #writer = new RecordWriter<Form, EmailDraft>(calls);
  readonly #sending = new Operation<Version>();
  #line: Promise<unknown> = Promise.resolve();
  /** Until then a letter lacks its signature, and the message that it answers. */
  #opening: Promise<unknown> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isClosed = false;
  /** Until what is written here is kept in a new one. */
  #isDraftGone = false;
  /** How often he was told that the letter has other files than he thinks. */
  #surprises = 0;

  constructor(entry: ComposerEntry) {
    this.entry = entry;
    this.mode = entry.mode;
    this.inboxId = entry.inboxId;
    this.isReady = !entry.draftId;
    const { replyTo, forwarded } = entry;
    if (replyTo) {
      this.to = replyTo.recipients;
      this.cc = replyTo.cc;
      this.subject = withPrefix('Re', replyTo.subject);
      this.#replyId = replyTo.messageId;
    } else if (forwarded) {
      this.subject = withPrefix('Fwd', forwarded.subject);
      this.#forwardId = forwarded.id;
    }
    this.#originalId = this.#replyId ?? this.#forwardId;
    this.#awaitsOriginal = this.#originalId !== undefined;
    this.#saved = this.#written;
  }

  /** Until the draft has the forwarded message whole, no part of it stands there: whoever goes on later asks for it again. */
  #read({ withQuote = !this.#awaitsOriginal && !(this.stored && this.#owesOriginal) } = {}): Form {
    return {
      inbox_id: this.inboxId,
      to: this.#peopleIn('to').map(writePerson),
      cc: this.#peopleIn('cc').map(writePerson),
      bcc: this.#peopleIn('bcc').map(writePerson),
      subject: this.subject,
      body_html: toHtml(this.body) + (withQuote ? this.quote : noQuoteYet),
      template_id: this.templateId || null,
      signature_id: this.signatureId || null,
      drive_node_ids: this.driveFiles.map(({ id }) => id)
    };
  }

  /** Whole addresses count as soon as they are typed. */
  #peopleIn(field: (typeof recipientFields)[number]) {
    const known = this[field].map(({ email }) => email);
    const { valid } = parseRecipients(this.typed[field]);
    return [...this[field], ...valid.filter(({ email }) => !known.includes(email))];
  }

  // ---- Opening

  open = () => (this.#opening = this.#open());

  async #open() {
    const loading = choices.load();
    if (this.entry.draftId) return this.#load(this.entry.draftId);
    await loading;
    this.#takeDefaults(choices);
    await this.#quoteOriginal();
  }

  async #load(id: string) {
    this.activity = 'loading';
    this.fault = '';
    try {
      let draft = await this.#fetch(id);
      // Another window sends it.
      while (draft.send_state === 'sending' && !this.#isClosed) {
        await new Promise((resolve) => setTimeout(resolve, 2000));
        draft = await this.#fetch(id);
      }
      this.#fill(draft);
    } catch (error) {
      // It was sent or discarded elsewhere.
      if (statusOf(error) === 404) this.#close({ deleted: true });
      else this.fault = failureReason(error);
    } finally {
      this.activity = '';
    }
  }

  #fetch = (id: string) =>
    apiClient.call(getEmailDraft, { params: { emailDraftId: id }, skipErrorReportPrompt: true });

  reload = () => this.#load(this.entry.draftId);

  #fill(draft: EmailDraft) {
    const { own, quote } = splitQuote(draft.body_html);
    this.inboxId = draft.inbox_id;
    [this.to, this.cc, this.bcc] = [draft.to, draft.cc, draft.bcc];
    this.typed = { to: '', cc: '', bcc: '' };
    this.subject = draft.subject;
    this.body = toPlainText(own);
    const isQuoteLeftOut = quote === noQuoteYet;
    this.#originalId = draft.forward_message_id ?? draft.reply_message_id ?? undefined;
    this.#awaitsOriginal = isQuoteLeftOut && this.#originalId !== undefined;
    // It was deleted meanwhile.
    this.isQuoteMissing = isQuoteLeftOut && !this.#awaitsOriginal;
    this.#owesOriginal = false;
    this.quote = isQuoteLeftOut ? '' : quote;
    this.templateId = draft.template_id ?? '';
    this.signatureId = draft.signature_id ?? '';
    this.driveFiles = draft.drive_node_ids.map(
      (id) =>
        draft.drive_nodes.find((node) => node.id === id) ?? {
          id,
          name: translate('email.composer.driveFileGone'),
          size: 0,
          mime_type: ''
        }
    );
    this.mode = draft.forward_message_id ? 'forward' : draft.reply_message_id ? 'reply' : 'compose';
    this.conflict = undefined;
    this.saveFault = '';
    this.#adopt(draft);
    this.#saved = this.#written;
    this.isReady = true;
    this.isOutcomeUnknown = isSendOutcomeUnknown(draft);
    const [code, reason = ''] = draft.send_error.split('\n');
    this.fault = draft.send_state === 'refused' && code ? refusalText(code, reason) : '';
    if (!this.#awaitsOriginal) return;
    // The window was closed before the message below his own words had come.
    this.#forwardId = draft.forward_message_id ?? undefined;
    void this.quoteOriginal();
  }

  /** Goes on with the version that this answer has left. */
  #adopt(draft: EmailDraft) {
    if (this.stored?.id !== draft.id) composerStore.updateComposerState(this.entry.id, { draftId: draft.id });
    this.stored = draft;
    this.#writer = new RecordWriter(calls, draft);
    // One whose answer was lost may have arrived.
    this.waitingFiles = this.waitingFiles.filter(
      ({ file }) =>
        !draft.attachments.some(({ filename, size }) => filename === file.name && size === file.size)
    );
  }

  /** The answered message, and with a forwarded one its files. */
  quoteOriginal = () => (this.#opening = this.#quoteOriginal());

  async #quoteOriginal() {
    const id = this.#originalId;
    if (!id) return;
    try {
      const [message, body] = await Promise.all([
        apiClient.call(getEmailMessage, { params: { messageId: id } }),
        emailApi.getMessageBody(id)
      ]);
      const isReply = this.mode === 'reply';
      const { html, isWhole } = quoteOf(message, body, isReply ? 'reply' : 'forward');
      this.#prefill(() => {
        this.quote = html;
        this.#awaitsOriginal = false;
      });
      this.isQuoteMissing = false;
      if (isReply) return;
      this.#isQuoteWhole = isWhole;
      if (this.#forwardId) this.#owesOriginal = !isWhole;
      else if (!isWhole) this.#cutOriginal();
      await this.#inLine(() => this.#store({ always: true }));
    } catch {
      // What couldn't be stored says so itself.
      this.isQuoteMissing = !this.quote;
    }
  }

  #cutOriginal() {
    this.isOriginalCut = true;
    this.#owesOriginal = false;
    this.#surprises += 1;
  }

  /** What stands there from the start is no reason to keep a letter. */
  #prefill(change: () => void) {
    const isUntouched = this.#written === this.#saved;
    change();
    if (isUntouched && !this.stored) this.#saved = this.#written;
  }

  #takeDefaults({ templates, signatures }: Pick<typeof choices, 'templates' | 'signatures'>) {
    this.#prefill(() => {
      this.templateId ||= templates.find((template) => template.is_default)?.id ?? '';
      // Others may name colleagues.
      const { name: writer } = decodeJwtPayload(tokenStore.access) || {};
      const own = signatures.find(
        ({ content, name }) => readSignatureSettings(content, name).full_name === writer
      );
      const usual = signatures.find((signature) => signature.is_default) ?? signatures[0];
      this.signatureId ||= (own ?? usual)?.id ?? '';
    });
  }

  // ---- Saving

  #inLine<Result>(work: () => Promise<Result>) {
    const turn = this.#line.then(work);
    this.#line = turn.catch(() => {});
    return turn;
  }

  /** To be called after each change. */
  saveSoon(after = pause) {
    if (this.#timer || !this.#isTextUnsaved || this.isLocked || this.conflict || this.#isClosed) return;
    this.#timer = setTimeout(() => void this.save(), after);
  }

  /** Answers whether all that was written is safe. */
  save = async () => {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.isLocked || this.conflict) return !this.isUnsaved;
    try {
      await this.#inLine(() => this.#store());
    } catch {
      this.saveSoon(pauseAfterFailure);
    }
    // Something may have been typed meanwhile.
    if (!this.saveFault) this.saveSoon();
    return !this.isUnsaved;
  };

  async #store({ always = false } = {}) {
    const written = this.#written;
    const isNeeded = this.stored
      ? written !== this.#saved || this.#owesOriginal
      : always || this.#isTextUnsaved;
    if (!isNeeded || this.#isClosed) return;
    this.isSaving = true;
    try {
      await this.#write(this.form);
      this.#saved = written;
      // By now his words are safe, though the mailbox may be out of reach.
      if (this.#owesOriginal) {
        const whole = this.#read({ withQuote: true });
        await this.#write(whole, true);
        this.#saved = JSON.stringify(whole);
      }
      this.saveFault = '';
      this.#notify();
    } catch (error) {
      this.#heed(error);
      throw error;
    } finally {
      this.isSaving = false;
    }
  }

  async #write(form: Form, withOriginal = !this.stored && this.#owesOriginal) {
    const isNew = !this.stored;
    const sent = {
      ...form,
      ...(isNew && { reply_message_id: this.#replyId, forward_message_id: this.#forwardId }),
      ...(withOriginal && { attach_original: true })
    };
    try {
      this.#adopt(await this.#afterOthers(() => this.#writer.write(sent)));
      if (withOriginal) this.#owesOriginal = false;
      if (!this.#isDraftGone) return;
      this.#isDraftGone = false;
      reportError({ text: 'email.composer.draftGone', details: translate('email.composer.keptAsNew') });
    } catch (error) {
      if (!isNew && statusOf(error) === 404) this.#startAnew();
      else if (withOriginal && !isNew && isWithoutFiles(error)) this.#cutOriginal();
      else if (isNew && this.#forwardId && isWithoutFiles(error)) {
        reportError('email.composer.forwardedFilesMissing');
        this.#surprises += 1;
        this.#forwardId = undefined;
        if (withOriginal) this.#cutOriginal();
      } else if (isNew && this.#replyId && statusOf(error) === 404) this.#replyId = undefined;
      else throw error;
      await this.#write(form);
    }
  }

  /** The draft was sent or discarded in another window, but not what has been typed here. */
  #startAnew() {
    this.#isDraftGone = true;
    this.stored = undefined;
    this.#saved = '';
    this.#writer = new RecordWriter(calls);
    this.isOriginalCut = !this.#isQuoteWhole;
    this.#owesOriginal = false;
    this.#replyId = this.#forwardId = undefined;
    this.fault = '';
  }

  /** Where another window has only changed the files, nobody's words are lost by going on. */
  async #afterOthers<Result>(call: () => Promise<Result>): Promise<Result> {
    try {
      return await call();
    } catch (error) {
      const theirs = draftIn(error);
      const isSameText = theirs && this.stored && contentOf(theirs) === contentOf(this.stored);
      if (codeOf(error) !== 'DRAFT_CHANGED' || !isSameText) throw error;
      this.#adopt(theirs);
      return call();
    }
  }

  #heed(error: unknown) {
    const theirs = draftIn(error);
    if (isSendOutcomeUnknown({ code: codeOf(error) }) || isSendOutcomeUnknown(theirs))
      this.isOutcomeUnknown = true;
    else if (codeOf(error) === 'DRAFT_CHANGED' && theirs) this.conflict = theirs;
    else
      this.saveFault = mayHaveArrived(error)
        ? translate('email.composer.notSavedOffline')
        : failureText(error, { ...composerFailures, NOT_FOUND: 'email.composer.inboxGone' });
  }

  takeTheirs = () => this.conflict && this.#fill(this.conflict);

  keepMine = () => {
    if (!this.conflict) return;
    this.#adopt(this.conflict);
    this.conflict = undefined;
    this.fault = '';
    this.#saved = '';
    void this.save();
  };

  #notify = (change: { deleted?: true; sent?: true } = {}) =>
    composerStore.notifyDraftChanged({
      draftId: this.stored?.id ?? this.entry.draftId,
      inboxId: this.inboxId,
      ...change
    });

  // ---- Files

  readonly #files = $derived([
    ...(this.stored?.attachments ?? []).map(({ filename, size }) => ({ name: filename, size })),
    ...this.driveFiles,
    ...this.waitingFiles.map(({ file }) => file)
  ]);

  #hasRoomFor(more: { size: number }[]) {
    const all = [...this.#files, ...more];
    const size = all.reduce((sum, file) => sum + file.size, 0);
    if (all.length <= mailAttachmentLimits.count && size <= mailAttachmentLimits.bytes) return true;
    const { count, bytes } = mailAttachmentLimits;
    reportError(translate('email.composer.attachmentLimit', { values: { count, size: formatSize(bytes) } }));
    return false;
  }

  addFiles(files: Iterable<File>) {
    if (this.isLocked) return;
    const known = [...this.#files];
    const added = [...files].filter((file) => {
      const isKnown = known.some(({ name, size }) => name === file.name && size === file.size);
      if (!isKnown) known.push(file);
      return !isKnown;
    });
    if (added.length === 0 || !this.#hasRoomFor(added)) return;
    const waiting = added.map((file) => ({
      id: crypto.randomUUID(),
      file,
      isUploading: false,
      error: '',
      operation: new Operation<Version>()
    }));
    this.waitingFiles = [...this.waitingFiles, ...waiting];
    for (const { id } of waiting) void this.upload(id);
  }

  upload = (id: string) =>
    this.#inLine(async () => {
      const waiting = this.waitingFiles.find((file) => file.id === id);
      if (!waiting || this.#isClosed) return;
      this.#changeFile(id, { isUploading: true, error: '' });
      try {
        await this.#store({ always: true });
        const draft = await this.#afterOthers(() => this.#upload(waiting));
        const isNewest = draft.version > (this.stored?.version ?? 0);
        this.#adopt(isNewest ? draft : await this.#fetch(draft.id));
        // Forms can't write every name, so the service may have another one for it.
        this.removeWaitingFile(id);
        this.#notify();
      } catch (error) {
        if (draftIn(error)) this.#heed(error);
        else if (statusOf(error) === 404) this.#startAnew();
        this.#changeFile(id, { isUploading: false, error: failureText(error, composerFailures) });
        this.saveSoon();
      }
    });

  #upload({ file, operation }: WaitingFile) {
    const { id, version } = this.stored!;
    return operation.send(
      { id, version },
      (sent, operation_id) =>
        apiClient.call(uploadDraftAttachment, {
          params: { emailDraftId: sent.id },
          body: { version: sent.version, operation_id },
          files: { file }
        }),
      // It had arrived at the first try.
      async (first) => first
    );
  }

  #changeFile(id: string, change: Partial<WaitingFile>) {
    this.waitingFiles = this.waitingFiles.map((file) => (file.id === id ? { ...file, ...change } : file));
  }

  addDriveFiles(files: DriveFile[]) {
    const added = files.filter(({ id }) => !this.driveFiles.some((known) => known.id === id));
    if (this.isLocked || added.length === 0 || !this.#hasRoomFor(added)) return;
    this.driveFiles = [...this.driveFiles, ...added];
    void this.save();
  }

  removeDriveFile(id: string) {
    this.driveFiles = this.driveFiles.filter((file) => file.id !== id);
  }

  removeWaitingFile(id: string) {
    this.waitingFiles = this.waitingFiles.filter((file) => file.id !== id);
  }

  removeAttachment = async (attachmentId: string) => {
    try {
      await this.#inLine(async () => {
        const draft = await this.#afterOthers(() =>
          apiClient.call(deleteDraftAttachment, {
            params: { emailDraftId: this.stored!.id, draftAttachmentId: attachmentId },
            query: { version: this.stored!.version }
          })
        );
        this.#adopt(draft);
        this.#notify();
      });
    } catch (error) {
      this.#surprises += 1;
      if (draftIn(error)) this.#heed(error);
      else reportError({ text: 'email.composer.notRemoved', details: failureText(error, composerFailures) });
    }
  };

  // ---- Sending

  readonly whyNotSent = $derived.by(() => {
    if (this.isOutcomeUnknown) return translate('email.composer.outcomeUnknown');
    if (this.conflict) return translate('email.composer.draftConflict');
    if (this.waitingFiles.length > 0) return translate('email.composer.filesWaiting');
    if (this.isQuoteMissing && this.mode === 'forward') return translate('email.composer.originalMissing');
  });

  /** Saves, and sends the version that this has left. What was asked for once is sent once. */
  send = async () => {
    if (this.activity || this.whyNotSent) return;
    if (!this.isUnanswered && !this.#takeTyped()) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.activity = 'sending';
    this.fault = '';
    let isHandedOver = false;
    const before = this.stored?.id;
    const surprises = this.#surprises;
    try {
      await this.#opening;
      // The message that he forwards didn't come.
      if (this.whyNotSent) return;
      const sending = this.#inLine(async () => {
        await this.#store({ always: true });
        const { id, version } = this.stored!;
        // The one that he meant has gone out from another window, perhaps, or has other files than he meant.
        if ((before && before !== id) || surprises !== this.#surprises) return;
        isHandedOver = true;
        return this.#sending.send({ id, version }, (sent, operation_id) =>
          untilSettled(() =>
            apiClient.call(sendEmailDraft, {
              params: { emailDraftId: sent.id },
              body: { version: sent.version, operation_id }
            })
          )
        );
      });
      const answer = await whileSaving(sending, { besidePages: true });
      this.isUnanswered = false;
      if (answer) this.#end(answer);
    } catch (error) {
      if (isHandedOver) this.#explainRefusal(error);
      else this.fault = translate('email.composer.notSentUnsaved');
    } finally {
      this.activity = '';
    }
  };

  /** Answers whether there is somebody to send it to, and every address is one. */
  #takeTyped() {
    for (const field of recipientFields) {
      this[field] = this.#peopleIn(field);
      this.typed[field] = parseRecipients(this.typed[field]).invalid.join(', ');
    }
    this.isRecipientMissing = recipientFields.every((field) => this[field].length === 0);
    return !this.isRecipientMissing && recipientFields.every((field) => !this.typed[field]);
  }

  #explainRefusal(error: unknown) {
    this.isUnanswered = mayHaveArrived(error);
    const draft = draftIn(error);
    const code = codeOf(error);
    if (this.isUnanswered) this.fault = translate('email.composer.unanswered');
    else if (statusOf(error) === 404) {
      reportError('email.composer.draftGone');
      this.#close({ deleted: true });
    } else if (code === 'MAIL_REFUSED' || code === 'MAIL_BUSY') {
      if (draft) this.#adopt(draft);
      this.fault = refusalText(code, reasonIn(error));
    } else if (draft) this.#heed(error);
    else this.fault = `${translate('email.composer.notSent')} ${failureReason(error, composerFailures)}`;
  }

  #end({ refused }: Answer<typeof sendEmailDraft>) {
    const nameOf = (address: string) => {
      const person = [...this.to, ...this.cc, ...this.bcc].find(({ email }) => email === address);
      return person ? person.name || person.email : address;
    };
    const names = (canRetry: boolean) =>
      refused.flatMap(({ email, can_retry: can }) => (can === canRetry ? nameOf(email) : [])).join(', ');
    this.#close({ deleted: true, sent: true });
    reportSuccess('email.composer.sent');
    if (names(false))
      reportError({
        text: translate('email.composer.notReached', { values: { names: names(false) } }),
        details: refused.find(({ can_retry: can }) => !can)?.reason
      });
    if (names(true)) reportError(translate('email.composer.triedAgain', { values: { names: names(true) } }));
  }

  /** After a time without connection. */
  resume = () => {
    if (this.isUnanswered) return this.send();
    for (const { id, error } of this.waitingFiles) if (error) void this.upload(id);
    return this.save();
  };

  // ---- The end

  discard = async () => {
    if (this.activity || this.isUnanswered) return;
    if (!this.stored && !this.isUnsaved) return this.#close({ deleted: true });
    await confirmDialog({
      title: translate('email.composer.discardQuestion'),
      message: translate('email.composer.discardHint'),
      confirmText: translate('email.composer.discard'),
      tone: 'danger',
      onConfirm: () => this.#discard()
    });
  };

  async #discard() {
    clearTimeout(this.#timer);
    this.activity = 'discarding';
    try {
      await this.#inLine(async () => {
        // A draft whose answer was lost has no id here yet, and would stay. What is refused was never stored.
        if (this.saveFault && !this.stored)
          await this.#store({ always: true }).catch((error: unknown) => {
            if (mayHaveArrived(error)) throw error;
          });
        if (this.stored) await this.#afterOthers(() => this.#delete());
      });
      this.#close({ deleted: true });
    } catch (error) {
      if (draftIn(error)) this.#heed(error);
      throw new Error(failureReason(error, composerFailures), { cause: error });
    } finally {
      this.activity = '';
    }
  }

  async #delete() {
    // Whoever has heard of the other window's version may still discard it.
    const { id, version } = this.conflict ?? this.stored!;
    try {
      await apiClient.call(deleteEmailDraft, { params: { emailDraftId: id }, query: { version } });
    } catch (error) {
      if (statusOf(error) !== 404) throw error;
    }
  }

  #close(change: { deleted: true; sent?: true }) {
    this.stop();
    composerStore.closeComposer(this.entry.id);
    this.#notify(change);
  }

  /** Nothing that is still on its way matters any more. */
  stop = () => {
    this.#isClosed = true;
    clearTimeout(this.#timer);
  };
}

/** Stored in place of an answered or forwarded message that hasn't come yet. */
const noQuoteYet = `${quoteStart}</div>`;

const withPrefix = (prefix: 'Re' | 'Fwd', subject: string) =>
  new RegExp(`^${prefix}:`, 'i').test(subject) ? subject : `${prefix}: ${subject}`;

/** The forwarded message's files are too large for one message, or gone with it. */
const isWithoutFiles = (error: unknown) =>
  [404, 410, 413].includes(statusOf(error) ?? 0) || codeOf(error) === 'MESSAGE_GONE';

const reasonIn = (error: unknown) =>
  (isAxiosError<{ reason?: string } | undefined>(error) && error.response?.data?.reason) || '';

const refusalText = (code: string, reason: string) =>
  [translate(code === 'MAIL_BUSY' ? 'email.composer.busy' : 'email.composer.refused'), reason]
    .filter(Boolean)
    .join(' ');
