import { translate } from '#core/language.svelte.ts';

/** Questions that the service understands well, for who doesn't know yet what he may ask. */
export const suggestedQuestions = () => [
  translate('aiSearch.suggestions.lastMonth'),
  translate('aiSearch.suggestions.due'),
  translate('aiSearch.suggestions.contracts'),
  translate('aiSearch.suggestions.largest')
];
