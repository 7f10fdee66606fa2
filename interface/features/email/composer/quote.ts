import DOMPurify from 'dompurify';
import type { EmailMessage, EmailMessageBody, MailPerson } from '#contract/email.ts';
import { quoteStart } from '#domain/email-frames.ts';
import { parseEmailContent } from '#domain/mail-body.ts';
import { linesOf } from '#domain/mail-text.ts';
import { formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { writeOwnStyles } from './own-styles.ts';
import { escapeHtml, toHtml } from './plain-text.ts';

/** It is stored again with each change of the letter. */
const longestFormatted = 200_000;
const longest = 500_000;

const nameWithAddress = ({ name, email }: MailPerson) => (name ? `${name} <${email}>` : email);

/**
 * The message that is answered or passed on, as it stands below one's own words, and whether all that it says stands there.
 */
export function quoteOf(
  message: EmailMessage,
  { body_html, body_text, body_size, truncated }: EmailMessageBody,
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
  const formatted = html && html.length <= longestFormatted ? cleaned(html) : '';
  const words = text || linesOf(html || body_html) || body_text;
  const content = formatted || toHtml(words.slice(0, longest));
  // One that nobody can read has a size, and no words.
  const isText = !body_html && words.length <= longest && (words !== '' || body_size === 0);
  const isWhole = !truncated && (formatted !== '' || isText);
  return {
    html: `${quoteStart}<br>${head.map(escapeHtml).join('<br>')}<br><blockquote style="${line}">${content}</blockquote></div>`,
    isWhole
  };
}

const line = 'margin:8px 0 0;padding-left:12px;border-left:2px solid #a9babe';

/** Its pictures stay behind, and nothing of it may change how the letter around it looks. */
function cleaned(html: string) {
  const message = new DOMParser().parseFromString(html, 'text/html');
  if (!writeOwnStyles(message)) return '';
  for (const element of message.querySelectorAll<HTMLElement>('[style], [hidden]')) {
    // What its reader never saw.
    if (element.hidden || element.style.display === 'none' || element.style.visibility === 'hidden')
      element.remove();
    else for (const name of ['position', 'background-image']) element.style.removeProperty(name);
  }
  const { color, backgroundColor } = message.body.style;
  const sheet = message.createElement('div');
  Object.assign(sheet.style, {
    color,
    backgroundColor: backgroundColor || message.body.getAttribute('bgcolor')
  });
  sheet.append(...message.body.childNodes);
  // Of one that is all pictures nothing is left here.
  if (!linesOf(sheet.innerHTML).trim()) return '';
  return DOMPurify.sanitize(sheet.outerHTML, {
    USE_PROFILES: { html: true },
    FORBID_TAGS: ['style', 'img', 'form', 'input', 'button', 'select', 'textarea'],
    FORBID_ATTR: ['id', 'class', 'background']
  });
}
