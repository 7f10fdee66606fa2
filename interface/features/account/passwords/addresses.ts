/** Where an account that has no password yet gets its first one. */
export const setPasswordAddress = (token: string) => `/set-password?token=${encodeURIComponent(token)}`;
