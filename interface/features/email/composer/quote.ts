import DOMPurify from 'dompurify';
import type { EmailMessage, EmailMessageBody, MailPerson } from '#contract/email.ts';
import { quoteStart } from '#domain/email-frames.ts';
import { parseEmailContent } from '#domain/mail-body.ts';
import { formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { escapeHtml, toHtml, toPlainText } from './plain-text.ts';

/** It is stored again with each change of the letter. */
const longestFormatted = 200_000;
const longest = 500_000;

const nameWithAddress = ({ name, email }: MailPerson) => (name ? `${name} <${email}>` : email);

/** The message that is answered or passed on, as it stands below one's own words. */
export function quoteOf(
  message: EmailMessage,
  { body_html, body_text }: EmailMessageBody,
  mode: 'reply' | 'forward'
) {
  const sender = nameWithAddress({ email: message.from, name: message.from_name });
  const sentAt = formatDateTime(message.sent_at);
  const head =
    mode === 'reply'
      ? [`${sender}, ${sentAt}:`]
      : [
          `${translate('email.composer.from')}: ${sender}`,
          `${translate('email.to')}: ${message.to.map(nameWithAddress).join(', ')}`,
          `${translate('email.composer.date')}: ${sentAt}`,
          `${translate('email.composer.subject')}: ${message.subject}`
        ];
  const { html, text } = parseEmailContent(body_html, body_text);
  const content =
    html && html.length <= longestFormatted
      ? cleaned(html)
      : toHtml((text || body_text || toPlainText(html)).slice(0, longest));
  return `${quoteStart}<br>${head.map(escapeHtml).join('<br>')}<br><blockquote style="${line}">${content}</blockquote></div>`;
}

const line = 'margin:8px 0 0;padding-left:12px;border-left:2px solid #a9babe';

/** Its pictures stay behind, and nothing of it may change how the letter around it looks. */
const cleaned = (html: string) =>
  DOMPurify.sanitize(html, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'img', 'form', 'input', 'button', 'select', 'textarea'],
    FORBID_ATTR: ['id', 'class', 'background']
  });
