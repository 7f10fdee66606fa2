import type { ActivityEvent } from '#contract/admin-activity.ts';
import type { IconName } from '#components/icons.ts';

const icons: [RegExp, IconName][] = [
  [/upload|archive/, 'mdi:file-upload-outline'],
  [/delete|remove/, 'mdi:delete-outline'],
  [/create|add/, 'mdi:plus-circle-outline'],
  [/update|edit|change/, 'mdi:pencil-outline'],
  [/login|auth/, 'mdi:login'],
  [/share/, 'mdi:share-variant-outline'],
  [/invoice/, 'mdi:receipt-text-outline'],
  [/download/, 'mdi:download-outline'],
  [/error|fail/, 'mdi:alert-circle-outline'],
  [/search/, 'mdi:magnify'],
  [/settings|config/, 'mdi:cog-outline']
];

/** In the words of the theme, so that they can be read on dark paper too. */
const colors: [RegExp, string][] = [
  [/error|fail|delete|remove/, 'var(--red)'],
  [/create|add|upload|archive/, 'var(--green)'],
  [/update|edit|change/, 'var(--blue)'],
  [/login|auth/, 'var(--action)']
];

const find = <Value>(table: [RegExp, Value][], text: string) =>
  table.find(([words]) => words.test(text.toLowerCase()))?.[1];

/** By what was done: of several words the first one in the table counts. */
export const activityIcon = (text: string): IconName => find(icons, text) ?? 'mdi:circle-outline';
/** What went wrong is red, whatever it was. */
export const activityColor = (text: string) => find(colors, text) ?? 'var(--text-2)';

export const activityText = ({ category, action, subject, outcome }: ActivityEvent) =>
  [category, subject, action, outcome === 'success' ? '' : 'failed'].join(' ');
