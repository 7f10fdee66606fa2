import { translate } from '#core/language.svelte.ts';
import { mailColors } from '#domain/email-frames.ts';

/** A letter lies on white paper, whatever the theme: its colours are its own. */
export const letterColors = () =>
  mailColors.map(({ id, hex }) => ({ id: hex, label: translate(`emailTemplates.colors.${id}`), value: hex }));
