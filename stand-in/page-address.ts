/**
 * Chromium knows no scheme of ours. In its windows app://name/… is https://name.localhost/…, which is
 * the same to a page: a secure origin that isn't the service's. Nothing listens there; the host answers.
 */
export const windowOrigins = 'https://*.localhost/';

export function toWindowAddress(hostAddress: string): string {
  return hostAddress.replace(/^app:\/\/([^/]+)/, 'https://$1.localhost');
}

export function toHostAddress(windowAddress: string): string {
  return windowAddress.replace(/^https:\/\/([^/]+)\.localhost(?=\/|$)/, 'app://$1');
}
