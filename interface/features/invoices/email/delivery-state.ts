/** How the sending of an e-mail went. */
export type EmailDeliveryState = 'success' | 'failed' | 'unknown';

const delivered = ['sent', 'delivered', 'success', 'completed', 'ok'];
const undelivered = ['failed', 'error', 'rejected', 'cancelled', 'canceled'];

const readWord = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

/** `status` counts only where the e-mail has no status of its own. */
export function classifyEmailStatus(
  record: { email_status?: unknown; status?: unknown } | null | undefined
): EmailDeliveryState {
  const word = readWord(record?.email_status) || readWord(record?.status);
  if (delivered.includes(word)) return 'success';
  return undelivered.includes(word) ? 'failed' : 'unknown';
}
