/*
 * Gives each release target the name and icon it is shown with; the Record type makes a missing
 * target a compile error.
 */
import type { ReleaseTarget } from '#contract/admin-releases.ts';
import type { IconName } from '#components/icons.ts';

export const targets: Record<ReleaseTarget, { name: string; icon: IconName }> = {
  windows: { name: 'Windows', icon: 'mdi:microsoft-windows' },
  macos: { name: 'macOS', icon: 'mdi:apple' },
  linux: { name: 'Linux', icon: 'mdi:linux' },
  android: { name: 'Android', icon: 'mdi:android' },
  ios: { name: 'iOS', icon: 'mdi:apple' }
};
