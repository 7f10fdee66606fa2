import { addresses } from '#core/addresses.ts';

/** Where an account that has no password yet gets its first one. */
export const setPasswordAddress = (token: string) => `/set-password?token=${encodeURIComponent(token)}`;

/** The sign-in page with the user name filled in. */
export const loginWithName = (username: string) =>
  `${addresses.login()}?login=${encodeURIComponent(username)}`;
