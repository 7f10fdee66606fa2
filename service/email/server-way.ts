import { isIP } from 'node:net';
import type { MailServer } from '#contract/email-inboxes.ts';
import { AddressRefused, lookUpOutside } from '../core/outside.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';

/** How a mail server is found that a user has named. Passwords and mail travel in the clear only where nobody is in between. */
export function findWayTo(service: Pick<Service, 'port'>, { host, port, security }: MailServer) {
  if (security === 'none' && !['localhost', '127.0.0.1', '::1'].includes(host))
    throw new Refusal(
      422,
      'MAIL_SECURITY_REQUIRED',
      'Without encryption only a server on this machine is used'
    );
  if (isIP(host) === 0 && /[\s/\\?#@:[\]]/.test(host)) throw new Error(`"${host}" is no name of a server`);
  try {
    return lookUpOutside(service, `http://${isIP(host) === 6 ? `[${host}]` : host}:${port}`);
  } catch (error) {
    throw insideOr(error);
  }
}

/** Says of a server in the own network what opens the way to it; any other failure stays what it is. */
export const insideOr = (error: unknown) =>
  error instanceof AddressRefused
    ? new Refusal(
        422,
        'MAIL_SERVER_INSIDE',
        'This server lies inside, and VELMORA_INNER_HOSTS doesn’t name it'
      )
    : error;
