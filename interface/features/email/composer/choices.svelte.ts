import { listEmailInboxes } from '#contract/email-inboxes.ts';
import {
  listEmailSignatures,
  listEmailTemplates,
  type EmailSignature,
  type EmailTemplate
} from '#contract/email-templates.ts';
import { apiClient } from '#core/http.ts';

/** What a letter can be sent from and framed with. It can be written without those that don't load. */
class Choices {
  inboxes = $state.raw<{ id: string; name: string }[]>([]);
  templates = $state.raw<EmailTemplate[]>([]);
  signatures = $state.raw<EmailSignature[]>([]);

  async load() {
    const [inboxes, templates, signatures] = await Promise.all([
      apiClient.call(listEmailInboxes).catch(() => ({ inboxes: [] })),
      apiClient.call(listEmailTemplates).catch(() => []),
      apiClient.call(listEmailSignatures).catch(() => [])
    ]);
    this.inboxes = inboxes.inboxes.map(({ id, display_name, email }) => ({
      id,
      name: display_name || email
    }));
    this.templates = templates;
    this.signatures = signatures;
  }

  /** Another company has its own. */
  forget = () => (this.inboxes = this.templates = this.signatures = []);
}

export const choices = new Choices();
