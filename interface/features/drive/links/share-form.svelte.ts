import type { MailPerson } from '#contract/email.ts';
import type { Body } from '#contract/endpoint.ts';
import type { MailResults, MailStatus } from '#contract/shapes.ts';
import { sendShareLink, type ShareLink } from '#contract/share.ts';
import { Action } from '#core/action.svelte.ts';
import { copyText } from '#core/copy-text.ts';
import { failureReason, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { shareModalStore } from '#core/share-modal.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { createShareLink } from './share-links.ts';

type Terms = NonNullable<Parameters<typeof createShareLink>[2]>;
export const expiryDays = [1, 7, 30, 90];

export const shareFailures = {
  NOT_A_FILE: 'share.foldersByCompany',
  WATERMARK_UNSUPPORTED: 'share.watermarkUnsupported',
  NOT_FOUND: 'drive.refusals.gone',
  IN_TRASH: 'drive.refusals.inTrash'
} satisfies FailureTexts;

/** On what terms the shown item is shared. All of them hold from the link's first moment on. */
export class ShareForm {
  expiresIn = $state(7);
  asksPassword = $state(false);
  password = $state('');
  isLimited = $state(false);
  maxViews = $state('10');
  allowDownload = $state(true);
  watermark = $state(false);
  recipients = $state.raw<MailPerson[]>([]);
  /** What was typed there and is no address yet. */
  unfinished = $state('');
  message = $state('');

  fault = $state.raw<{ field: '' | 'password' | 'maxViews' | 'recipients'; text: string }>();
  link = $state.raw<Awaited<ReturnType<typeof createShareLink>>>();
  /** How the mail with the link went for each recipient. */
  #mailed = $state.raw<MailResults>([]);
  #operation = new Operation<Terms>();
  readonly #sending = new Operation<Omit<Body<typeof sendShareLink>, 'operation_id'>>();

  faultOf = (field: 'password' | 'maxViews' | 'recipients') =>
    this.fault?.field === field ? this.fault.text : undefined;

  #findFault(): [field: 'password' | 'maxViews' | 'recipients', PlainMessageKey] | undefined {
    const views = Number(this.maxViews);
    if (shareModalStore.state.activeTab === 'email') {
      if (this.unfinished.trim()) return ['recipients', 'recipients.invalid'];
      if (this.recipients.length === 0) return ['recipients', 'recipients.missing'];
    }
    if (this.asksPassword && this.password.length < 4) return ['password', 'share.passwordShort'];
    if (this.isLimited && !(Number.isInteger(views) && views > 0 && views <= 100_000))
      return ['maxViews', 'share.maxViewsWrong'];
  }

  create = async () => {
    const { item, itemType, activeTab, loading } = shareModalStore.state;
    if (loading || !itemType) return;
    const fault = this.#findFault();
    this.fault = fault && { field: fault[0], text: translate(fault[1]) };
    if (fault) return;
    const recipients = activeTab === 'email' ? this.recipients : [];
    const conditions = {
      allow_download: this.allowDownload,
      watermark: this.watermark,
      ...(this.asksPassword && { password: this.password }),
      ...(this.isLimited && { max_views: Number(this.maxViews) }),
      ...(recipients.length > 0 && { recipients, message: this.message })
    };
    shareModalStore.setLoading(true);
    try {
      const terms = { expiresIn: this.expiresIn, copy: false, conditions };
      const share = (sent: Terms, operation_id: string) =>
        createShareLink(item, itemType, { ...sent, conditions: { ...sent.conditions, operation_id } });
      // The same wish sent again is one link; other terms make another.
      this.link = await this.#operation.send(terms, share, () => this.#operation.send(terms, share));
      this.#mailed = this.link.recipients;
    } catch (error) {
      this.fault = { field: '', text: failureReason(error, shareFailures) };
    } finally {
      shareModalStore.setLoading(false);
    }
  };

  /** Whom the mail has reached, and whom not. */
  namesWith = (status: MailStatus) =>
    this.#mailed
      .filter(({ email_status: own }) => own === status)
      .map(({ email }) => this.recipients.find((person) => person.email === email)?.name || email)
      .join(', ');

  /** To those who have nothing yet. */
  readonly sendAgain = new Action({
    label: 'share.sendAgain',
    icon: 'lucide:send',
    run: async () => {
      const missed = this.#mailed.filter(({ email_status: status }) => status === 'failed');
      const body = {
        recipients: missed.map(({ email }) => ({
          name: '',
          email,
          ...this.recipients.find((person) => person.email === email)
        })),
        message: this.message
      };
      const { recipients } = await this.#sending.send(body, (sent, operation_id) =>
        apiClient.call(sendShareLink, {
          params: { shareLinkId: this.link!.id },
          body: { ...sent, operation_id }
        })
      );
      this.#mailed = this.#mailed.map(
        (before) => recipients.find(({ email }) => email === before.email) ?? before
      );
      const missing = this.namesWith('failed');
      if (missing) reportError(`${translate('share.notSentTo')}: ${missing}`);
    }
  });

  /** Back to the terms, which stay as they were. */
  startAnew = () => {
    this.link = undefined;
    this.#operation = new Operation();
  };
}

export async function copyLink({ url }: Pick<ShareLink, 'url'>) {
  try {
    await copyText(url);
    reportSuccess('share.copied');
  } catch {
    reportError('share.notCopied');
  }
}
