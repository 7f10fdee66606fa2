import { expect, test } from 'vitest';
import { activityColor, activityIcon } from './activity-look.ts';

test.each([
  ['upload failed', 'mdi:file-upload-outline', 'var(--red)'],
  ['LOGIN', 'mdi:login', 'var(--action)'],
  ['Settings Changed', 'mdi:pencil-outline', 'var(--blue)'],
  ['', 'mdi:circle-outline', 'var(--text-2)']
])('"%s" looks like what was done', (text, icon, color) => {
  expect([activityIcon(text), activityColor(text)]).toEqual([icon, color]);
});
