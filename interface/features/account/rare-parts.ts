/** Most visits to the company list need neither. */
export const loadFirstRunWizard = () => import('./first-run/FirstRunSetupWizard.svelte');
export const loadSecuritySection = () => import('./security/AccountSecuritySection.svelte');
