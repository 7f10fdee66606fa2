import { translate } from '#core/language.svelte.ts';
import { escapeHtml } from '../composer/plain-text.ts';

/** What stands in a template while it is designed. */
export function sampleLetter(companyName?: string) {
  const paragraphs = (['greeting', 'news', 'request'] as const).map(
    (part) => `<p style="margin:0 0 14px">${translate(`emailTemplates.letter.${part}`)}</p>`
  );
  const sender = escapeHtml(companyName || translate('emailTemplates.letter.company'));
  return `${paragraphs.join('')}<p style="margin:0">${translate('emailTemplates.letter.end')}<br><strong>${sender}</strong></p>`;
}
