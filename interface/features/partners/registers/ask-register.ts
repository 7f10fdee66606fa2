import { getApiBase } from '#core/config.ts';

const timeLimit = 20_000;

/** Where a register answers: as the deployment says, else the local service's look-alike. */
export const registerAddress = (configured: string, lookAlike: { path: string }) =>
  configured || getApiBase() + lookAlike.path;

/** Asks a public register, which must learn nothing about who asks. */
export async function askRegister(address: string, signal?: AbortSignal) {
  const ends = [AbortSignal.timeout(timeLimit), ...(signal ? [signal] : [])];
  const answer = await fetch(address, { credentials: 'omit', signal: AbortSignal.any(ends) });
  if (!answer.ok) throw new Error(`The register answered ${answer.status}`);
  return answer;
}

/** A value as the registers write it, in one line. */
export const cleanText = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
