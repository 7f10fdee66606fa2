export const notificationsPath = '/notifications';
const sharedPath = '/shared-with-me';

/** Pages that belong to the account and not to a company. */
export function isAccountLevelPath(path: unknown) {
  const text = typeof path === 'string' ? path : '';
  return (
    /^\/(\?|$)/.test(text) ||
    /^\/(onboarding|admin)([/?]|$)/.test(text) ||
    /^\/(mcp\/authorize|shared-with-me|notifications)(\?|$)/.test(text)
  );
}

export function sharedWithMePath(insideCompany: boolean) {
  return insideCompany ? `/company${sharedPath}` : sharedPath;
}
