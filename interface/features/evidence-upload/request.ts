import { isAxiosError } from 'axios';
import type { Region } from '#contract/shapes.ts';

/**
 * The link doesn't tell in which region its company works. The one that holds the request answers; only "there is no
 * such request" leads on to the next.
 */
export async function requestEvidenceUpload<Answer>(
  token: string,
  ask: (params: { region: Region; token: string }) => Promise<Answer>
): Promise<Answer> {
  const params = { token: token.trim() };
  try {
    return await ask({ region: 'eu', ...params });
  } catch (error) {
    if (!isAxiosError(error) || error.response?.status !== 404) throw error;
    return ask({ region: 'rs', ...params });
  }
}
