import { inThreads } from '../core/workers.ts';
import type * as invitations from './invitation.ts';
import type * as parsing from './parse-mail.ts';

// Anybody can send a message that keeps its reader busy for ever.

export const mailReader = inThreads<typeof parsing>(new URL('./parse-mail.ts', import.meta.url), {
  seconds: 30
});
export const invitationReader = inThreads<typeof invitations>(new URL('./invitation.ts', import.meta.url), {
  seconds: 2
});
