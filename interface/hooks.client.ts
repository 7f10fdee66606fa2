import type { HandleClientError } from '@sveltejs/kit/hooks';
import type { MessageKey } from '#core/language.svelte.ts';
import { checkSession } from '#core/session.svelte.ts';
import { reportClientError } from '#core/telemetry.ts';

// A company's page needs a session: it is renewed while the page's other parts load.
if (/^\/(rs|eu)\/company\//.test(location.pathname)) void checkSession();

/** What the error page says of a failure that no page has put into words itself. */
export const handleError: HandleClientError = async ({ kind, error }) => {
  if (kind === 'app') return;
  if (kind === 'framework' && error.status === 404) return say('errors.pageNotFound');
  if (!(await isServed())) return { status: 503, ...say('errors.noConnection') };
  console.error(error);
  reportClientError(error, { source: 'navigation' });
  return say('errors.generic');
};

/** The key travels, since the texts may still be loading. */
const say = (message: MessageKey) => ({ message });

/** A page's code comes when it is first opened. Without it, the error doesn't tell that the server was away. */
const isServed = () =>
  fetch(location.href, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(5000) }).then(
    () => true,
    () => false
  );
