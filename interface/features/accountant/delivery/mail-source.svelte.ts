/*
 * Sets up a rule that takes attachments out of mail. Loading settles on one of the user's inboxes
 * and lists its messages; choosing a message derives the sender, the recurring subject and the
 * attachment patterns from it, and `fault` names what is still missing. Saving writes the rule
 * first and the mail source that belongs to it second, then keeps the preview from the answer.
 * Activating switches on the rule that the writer knows, so it comes after a save.
 */
import {
  saveDeliveryRule,
  saveDeliverySource,
  searchSourceMessages,
  type AccountantDeliveryRule,
  type AccountantDeliverySource,
  type EmailSourcePreview,
  type SourceMailMessage
} from '#contract/accountant-delivery.ts';
import { listEmailInboxes, type EmailInbox } from '#contract/email-inboxes.ts';
import { GrowingList } from '#components/table/growing-list.svelte.ts';
import { apiClient } from '#core/http.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { fitsPattern, type AttachmentPattern } from '#domain/attachment-pattern.ts';
import { switchRule, type DeliveryRuleForm } from './center.svelte.ts';
import { ruleRecord } from './forms.ts';
import { patternOf, recurringText } from './recurring-text.ts';

export type MailMessage = SourceMailMessage;
type RuleRecord = Omit<DeliveryRuleForm, 'id' | 'version' | 'folder_name'>;

/**
 * Takes what stands in angle brackets at the end, otherwise the whole text without outer spaces.
 */
const addressIn = (from: string) => /<([^>]+)>\s*$/.exec(from)?.[1] ?? from.trim();

/**
 * Serves for new and changed rules alike: only the `id` in the body tells them apart.
 */
const writeRule = async (body: RuleRecord & { id?: string; version?: number; operation_id: string }) =>
  (await apiClient.call(saveDeliveryRule, { body })).data;

/** A rule that takes attachments of mail: what they look like is learnt from one message. */
export class MailSource {
  form = $state() as DeliveryRuleForm;
  /** The user's own; none until they are loaded. */
  inboxes = $state.raw<EmailInbox[]>();
  inboxId = $state('');
  searchText = $state('');
  example = $state.raw<MailMessage>();
  sender = $state('');
  subject = $state('');
  patterns = $state<AttachmentPattern[]>([]);
  preview = $state.raw<EmailSourcePreview>();
  isSaving = $state(false);

  /**
   * Pages are counted from 1; a `next` of null ends the list.
   */
  readonly messages = new GrowingList<MailMessage, number>({
    load: async (page = 1, signal) => {
      const query = {
        inbox_id: this.inboxId,
        search: this.searchText.trim(),
        example_id: this.#exampleId,
        page,
        attachments_only: true
      };
      const { messages, has_more, selected_message } = (
        await apiClient.call(searchSourceMessages, { query, signal })
      ).data;
      // Fills the example only while there is none, so a later page or search doesn't replace the
      // message that the user has chosen.
      if (!this.example && selected_message) this.example = selected_message;
      return { rows: messages, next: has_more ? page + 1 : null };
    }
  });
  /** Of a rule that is changed. */
  readonly #exampleId: string = '';
  readonly #writer: RecordWriter<RuleRecord, AccountantDeliveryRule>;

  constructor(rule: DeliveryRuleForm, source?: AccountantDeliverySource) {
    this.form = rule;
    if (source) {
      this.inboxId = source.inbox_id;
      this.#exampleId = source.example_message_id;
      this.sender = source.sender;
      this.subject = source.subject_contains;
      // Copied, so that edits of the patterns don't reach into the source that was passed in.
      this.patterns = structuredClone(source.attachment_patterns);
    }
    // A rule without an id is handed over as undefined: nothing is stored yet.
    this.#writer = new RecordWriter<RuleRecord, AccountantDeliveryRule>(
      { create: writeRule, update: (id, body) => writeRule({ ...body, id }) },
      rule.id ? rule : undefined,
      new OwnChanges<DeliveryRuleForm, DeliveryRuleForm>({
        ...ruleRecord,
        formOf: (latest) => latest,
        // A plain copy of the reactive form, as it stands at the moment of asking.
        written: () => $state.snapshot(this.form) as DeliveryRuleForm,
        fill: (latest) => (this.form = latest)
      })
    );
  }

  load = async (_of?: unknown, signal?: AbortSignal) => {
    const { inboxes } = await apiClient.call(listEmailInboxes, { signal });
    this.inboxes = inboxes.filter(({ is_own: isOwn }) => isOwn);
    // What a colleague has set up reads his mail: whoever changes it chooses from his own.
    if (!this.inboxes.some(({ id }) => id === this.inboxId)) this.inboxId = this.inboxes[0]?.id ?? '';
    // Without an inbox of his own the id is empty, and no messages are asked for.
    if (this.inboxId) await this.messages.load();
  };

  /**
   * Example and patterns came from a message of the old inbox and go with it. Sender and subject
   * stay until another message is chosen.
   */
  chooseInbox(id: string) {
    this.inboxId = id;
    this.example = undefined;
    this.patterns = [];
    void this.messages.load();
  }

  choose(message: MailMessage) {
    // Choosing the same message again would throw away the patterns as they are now.
    if (message.id === this.example?.id) return;
    this.example = message;
    this.sender = addressIn(message.from);
    // Must be compared before the subject is replaced. A name that equals the old subject follows
    // the new one: "Izvod br" becomes "za struju" after a message "Račun 7 za struju". A name of
    // the user's own, such as "Bank", stays.
    const isNamedAfterMail = this.form.name === this.subject;
    this.subject = recurringText(message.subject);
    if (isNamedAfterMail) this.form.name = this.subject.slice(0, 120);
    this.patterns = [];
    // One alone is the one that is meant.
    const [only, ...others] = message.attachments.filter(({ filename }) => patternOf(filename).extension);
    if (only && others.length === 0) this.take(only.filename, true);
  }

  takes = (filename: string) => this.patterns.some((pattern) => fitsPattern(filename, pattern));

  /**
   * Patterns that fit the file go first in either case, so taking it twice doesn't list its
   * pattern twice. Taking "Izvod_118.PDF" adds "Izvod" with the extension "pdf".
   */
  take(filename: string, isTaken: boolean) {
    const others = this.patterns.filter((pattern) => !fitsPattern(filename, pattern));
    this.patterns = isTaken ? [...others, patternOf(filename)] : others;
  }

  /** The first thing that keeps it from finding the right mail. */
  readonly fault = $derived.by(() => {
    if (!this.example) return 'accountantCenter.mail.exampleRequired';
    if (this.patterns.length === 0) return 'accountantCenter.mail.attachmentRequired';
    if (!this.sender.trim()) return 'accountantCenter.mail.senderRequired';
    if (this.subject.trim().length < 2) return 'accountantCenter.mail.subjectRequired';
    // Learnt patterns can fail here as well: "2026.06.izvod" has no letters before its ending, so
    // its part is empty until somebody fills it in.
    const isShort = ({ filename_contains: part, extension }: AttachmentPattern) =>
      part.trim().length < 2 || !extension.trim();
    return this.patterns.some(isShort) ? 'accountantCenter.mail.patternRequired' : undefined;
  });

  /** Stored, but at rest: the service says what it would have taken. */
  async save() {
    const {
      id: _id,
      version: _version,
      folder_name: _name,
      ...rule
    } = $state.snapshot(this.form) as DeliveryRuleForm;
    // Comes first, because the source needs the id of its rule. The rule is written as switched
    // off whatever the form says.
    const { id } = await this.#writer.write({ ...rule, is_enabled: false });
    // The example is read without a check, so `fault` must be empty before this is called.
    const { data } = await apiClient.call(saveDeliverySource, {
      body: {
        name: rule.name,
        inbox_id: this.inboxId,
        example_message_id: this.example!.id,
        sender: this.sender.trim(),
        subject_contains: this.subject.trim(),
        attachment_patterns: this.patterns.map(({ filename_contains: part, extension }) => ({
          filename_contains: part.trim(),
          extension: extension.trim()
        })),
        delivery_rule_id: id,
        require_review: rule.require_review
      }
    });
    this.preview = data;
  }

  /**
   * Needs a rule that the writer knows, either saved here or passed in with its id.
   */
  activate = () => switchRule(this.#writer.known!.id, true);
}
