import {
  largestEvidence,
  type IssueDetail,
  type IssueEvidenceRequest,
  type IssueProof,
  type IssueReminder,
  type resolutionCodes
} from '#contract/assurance-issues.ts';
import { isCancelled, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { assetAssuranceClient as client } from '../client.ts';
import { mapIssueQueueError } from './failures.ts';
import { toMoment } from './moments.ts';

type Sent = Record<string, unknown>;

/** One kind of deed. While it runs, the others can be started. */
class Deed {
  isBusy = $state(false);
  fault = $state.raw<{ text: string; isConflict: boolean }>();
  readonly #operation = new Operation<Sent>();

  /** Sent again after a lost answer, it is done only once. */
  async run<Body extends Sent, Answer>(body: Body, call: (body: Body, key: string) => Promise<Answer>) {
    if (this.isBusy) return;
    this.isBusy = true;
    this.fault = undefined;
    try {
      return await whileSaving(this.#operation.send(body, (sent, key) => call(sent as Body, key)));
    } catch (error) {
      this.refuse(mapIssueQueueError(error), statusOf(error) === 409);
    } finally {
      this.isBusy = false;
    }
  }

  refuse(text: PlainMessageKey, isConflict = false) {
    this.fault = { text: translate(text), isConflict };
  }
}

export type EvidenceForm = {
  recipient_email: string;
  recipient_name: string;
  template_key: 'new_document' | 'missing_document' | 'confirmation';
  subject: string;
  message: string;
};

/** One task that somebody works on. What it changes, the list around it hears by `onchange`. */
export class IssueWork {
  readonly #id: string;
  readonly #onchange: (detail: IssueDetail) => void;

  detail = $state.raw<IssueDetail>();
  error = $state('');
  readonly decision = new Deed();
  readonly comment = new Deed();
  readonly reminder = new Deed();
  readonly request = new Deed();
  readonly upload = new Deed();
  readonly #deeds = [this.decision, this.comment, this.reminder, this.request, this.upload];
  /** The link that the last recipient was sent. */
  uploadUrl = $state('');

  constructor(id: string, onchange: (detail: IssueDetail) => void) {
    this.#id = id;
    this.#onchange = onchange;
  }

  get issue() {
    return this.detail?.issue;
  }
  /** The service still reads a file that was given: what comes of it shows in a moment. */
  readonly isReading = $derived(this.detail?.proofs.some(({ state }) => state === 'reading') ?? false);
  /** What was sent last can be sent again as it was. */
  get hasFault() {
    return this.#deeds.some(({ fault }) => fault);
  }
  /** Somebody outside can send a file at any time. */
  readonly isAwaiting = $derived(
    !this.issue?.closed_at &&
      (this.detail?.evidence_requests.some(({ status }) => status !== 'cancelled') ?? false)
  );

  async load(signal?: AbortSignal) {
    try {
      const detail = await client.issue(this.#id, { signal });
      // What was done here meanwhile is newer.
      if (signal?.aborted || detail.issue.version < this.#version) return;
      const isNews = this.detail && this.detail.issue.version !== detail.issue.version;
      this.detail = detail;
      this.error = '';
      if (isNews) this.#onchange(detail);
    } catch (error) {
      if (signal?.aborted || isCancelled(error)) return;
      // What is shown stays; the next change says what has become of it.
      if (!this.detail) this.error = translate(mapIssueQueueError(error));
    }
  }

  /** After somebody else's change: what was typed stays, and holds for the task as it is now. */
  renew = async () => {
    await this.load();
    for (const deed of this.#deeds) deed.fault = undefined;
  };

  #take(detail: IssueDetail | undefined) {
    if (!detail) return false;
    this.detail = detail;
    this.#onchange(detail);
    return true;
  }

  get #version() {
    return this.issue?.version ?? 0;
  }

  async assign({ owner_id, due }: { owner_id: string; due: string }) {
    const body = { expected_version: this.#version, owner_id, due_at: toMoment(due) };
    return this.#take(await this.decision.run(body, (sent, key) => client.assignIssue(this.#id, sent, key)));
  }

  async resolve(resolution_code: (typeof resolutionCodes)[number], comment: string) {
    const body = { expected_version: this.#version, resolution_code, comment };
    const isDone = this.#take(
      await this.decision.run(body, (sent, key) => client.resolveIssue(this.#id, sent, key))
    );
    if (isDone) reportSuccess('assetAssurance.issueQueue.resolved');
    return isDone;
  }

  async waive(comment: string) {
    const body = {
      expected_version: this.#version,
      resolution_code: 'not_applicable' as const,
      comment
    };
    const isDone = this.#take(
      await this.decision.run(body, (sent, key) => client.waiveIssue(this.#id, sent, key))
    );
    if (isDone) reportSuccess('assetAssurance.issueQueue.waived');
    return isDone;
  }

  async say(comment: string) {
    const body = { expected_version: this.#version, comment };
    return this.#take(await this.comment.run(body, (sent, key) => client.commentIssue(this.#id, sent, key)));
  }

  recheck = async () => {
    const wasOpen = !this.issue?.closed_at;
    const isDone = this.#take(await this.decision.run({}, (_, key) => client.recheckIssue(this.#id, key)));
    if (!isDone) return;
    const isSettled = wasOpen && this.issue?.closed_at;
    reportSuccess(isSettled ? 'assetAssurance.issueQueue.resolved' : 'assetAssurance.issueQueue.stillOpen');
  };

  async remind(at: string, recipientIds: string[]) {
    const body = {
      expected_issue_version: this.#version,
      remind_at: toMoment(at),
      recipient_user_ids: recipientIds
    };
    return this.#take(
      await this.reminder.run(body, (sent, key) => client.scheduleIssueReminder(this.#id, sent, key))
    );
  }

  async cancelReminder({ id, version }: IssueReminder) {
    const body = {
      expected_reminder_version: version,
      expected_issue_version: this.#version,
      comment: translate('assetAssurance.issueQueue.reminders.cancelComment')
    };
    this.#take(
      await this.reminder.run(body, (sent, key) => client.cancelIssueReminder(this.#id, id, sent, key))
    );
  }

  async askFor(form: EvidenceForm) {
    this.uploadUrl = '';
    const body = { ...form, expected_issue_version: this.#version };
    const answer = await this.request.run(body, (sent, key) =>
      client.createEvidenceRequest(this.#id, sent, key)
    );
    if (!answer) return false;
    const { upload_url: url, ...detail } = answer;
    this.uploadUrl = url;
    return this.#take(detail);
  }

  async cancelRequest({ id }: IssueEvidenceRequest) {
    this.uploadUrl = '';
    this.#take(await this.request.run({ id }, (_, key) => client.cancelEvidenceRequest(this.#id, id, key)));
  }

  async give(file: File) {
    if (file.size > largestEvidence) {
      this.upload.refuse('assetAssurance.issueQueue.evidenceRequest.tooLarge');
      return false;
    }
    const body = { file, version: this.#version };
    return this.#take(
      await this.upload.run(body, (sent, key) =>
        client.uploadIssueEvidence(this.#id, sent.file, sent.version, key)
      )
    );
  }

  /** Says of a file that somebody has sent whether it is what was asked for. */
  async decideProof(portfolioId: string, { link }: IssueProof, decision: 'confirm' | 'reject') {
    if (!link) return;
    const body = { decision, review_note: '', expected_version: link.version };
    const isDone = await this.upload.run(body, async (sent, key) => {
      await client.decideDocumentLink(portfolioId, link.id, sent, key);
      return true;
    });
    if (isDone) await this.load();
  }
}
