import { expect, test } from 'vitest';
import { driveCommandForKey } from './keys.ts';

test.each([
  ['Ctrl+Z', 'undo'],
  ['Ctrl+Shift+Z', 'redo'],
  ['Ctrl+Alt+Z', undefined],
  ['Shift+Delete', 'deleteForever'],
  ['Backspace', 'parent'],
  ['Ctrl+Backspace', 'delete'],
  ['Shift+Backspace', undefined],
  ['Alt+ArrowUp', 'parent'],
  ['Ctrl+Shift+N', 'newFolder'],
  ['Ctrl+Shift+A', undefined],
  ['f', undefined],
  ['Shift+F', 'newFolder'],
  ['Shift+ArrowDown', 'navigate']
])('%s means %s', (keys, command) => {
  const parts = keys.split('+');
  const press = {
    key: parts.at(-1)!,
    ctrlKey: parts.includes('Ctrl'),
    metaKey: false,
    altKey: parts.includes('Alt'),
    shiftKey: parts.includes('Shift'),
    isComposing: false,
    defaultPrevented: false
  };
  expect(driveCommandForKey(press)).toBe(command);
  expect(driveCommandForKey({ ...press, defaultPrevented: true })).toBeUndefined();
});
