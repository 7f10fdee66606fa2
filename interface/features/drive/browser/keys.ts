export type DriveCommand =
  | 'parent'
  | 'undo'
  | 'redo'
  | 'selectAll'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'duplicate'
  | 'refresh'
  | 'newFolder'
  | 'delete'
  | 'deleteForever'
  | 'navigate'
  | 'dismiss'
  | 'open'
  | 'rename'
  | 'upload';

type Press = Pick<
  KeyboardEvent,
  'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'isComposing' | 'defaultPrevented'
>;

const plain: Partial<Record<string, DriveCommand>> = {
  arrowleft: 'navigate',
  arrowright: 'navigate',
  arrowup: 'navigate',
  arrowdown: 'navigate',
  home: 'navigate',
  end: 'navigate',
  escape: 'dismiss',
  enter: 'open',
  f2: 'rename',
  f5: 'refresh',
  delete: 'delete',
  backspace: 'parent'
};
const withShift: Partial<Record<string, DriveCommand>> = {
  arrowleft: 'navigate',
  arrowright: 'navigate',
  arrowup: 'navigate',
  arrowdown: 'navigate',
  home: 'navigate',
  end: 'navigate',
  delete: 'deleteForever',
  f: 'newFolder',
  u: 'upload'
};
const withCtrl: Partial<Record<string, DriveCommand>> = {
  z: 'undo',
  y: 'redo',
  a: 'selectAll',
  x: 'cut',
  c: 'copy',
  v: 'paste',
  d: 'duplicate',
  r: 'refresh',
  backspace: 'delete'
};
const withCtrlAndShift: Partial<Record<string, DriveCommand>> = { z: 'redo', n: 'newFolder' };

/** What a key does in the drive. On a Mac, Command takes the place of Ctrl. */
export function driveCommandForKey(event: Press): DriveCommand | undefined {
  if (event.isComposing || event.defaultPrevented) return undefined;
  const key = event.key.toLowerCase();
  const withCommand = event.ctrlKey || event.metaKey;
  if (event.altKey) return key === 'arrowup' && !withCommand && !event.shiftKey ? 'parent' : undefined;
  if (withCommand) return (event.shiftKey ? withCtrlAndShift : withCtrl)[key];
  return (event.shiftKey ? withShift : plain)[key];
}
