import type { HandleClientError } from '@sveltejs/kit/hooks';
import type { MessageKey } from '#core/language.svelte.ts';
import { reportClientError } from '#core/telemetry.ts';

/** What the error page says of a failure that no page has put into words itself. */
export const handleError: HandleClientError = ({ kind, error }) => {
  if (kind === 'app') return;
  if (kind === 'framework' && error.status === 404) return say('errors.pageNotFound');
  console.error(error);
  reportClientError(error, { source: 'navigation' });
  return say('errors.generic');
};

/** The key travels, since the texts may still be loading. */
const say = (message: MessageKey) => ({ message });
