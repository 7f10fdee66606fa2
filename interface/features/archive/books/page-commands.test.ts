/*
 * Checks which command a key gives on the book's page, and when it gives none. A row overrides
 * just what matters to it in the key and page below.
 */
import { expect, test } from 'vitest';
import { pageCommand } from './page-commands.ts';

const key = { ctrlKey: false, metaKey: false, altKey: false, target: null, defaultPrevented: false };
/**
 * Offers just the two methods that pageCommand calls. Its closest finds a field and matches denies
 * that it is a checkbox or radio button, so it counts as one that takes text.
 */
const field = { closest: () => ({ matches: () => false }) } as unknown as EventTarget;
const page = { isDialogOpen: false, hasSelection: true };

test.each<[string, Partial<KeyboardEvent>, Partial<typeof page>, ReturnType<typeof pageCommand>]>([
  ['n adds an entry', { key: 'n' }, {}, 'add'],
  ['so does N', { key: 'N' }, {}, 'add'],
  ['Ctrl+N belongs to the application', { key: 'n', ctrlKey: true }, {}, undefined],
  ['a typed n is a letter', { key: 'n', target: field }, {}, undefined],
  ['/ searches', { key: '/' }, {}, 'search'],
  ['Escape clears the selection', { key: 'Escape' }, {}, 'clear'],
  ['but not behind a dialog', { key: 'Escape' }, { isDialogOpen: true }, undefined],
  ['and lets the key through without one', { key: 'Escape' }, { hasSelection: false }, undefined]
])('%s', (_promise, pressed, changes, command) => {
  expect(pageCommand({ ...key, key: '', ...pressed }, { ...page, ...changes })).toBe(command);
});
