import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openFilePicker } from './browser-files.ts';
import { cleanFileName } from './file-name.ts';

test.each([
  ['Račun 12/2024:1.pdf', 'Račun 12-2024-1.pdf'],
  ['..\\tajna\u0000', '..-tajna-'],
  ['Ponuda. ', 'Ponuda'],
  ['...', 'download'],
  [undefined, 'download']
])('the file name %j is saved as %j', (name, cleaned) => {
  expect(cleanFileName(name)).toBe(cleaned);
});

test('a long name is shortened before its extension, counted in bytes', () => {
  const name = cleanFileName(`${'č'.repeat(300)}.pdf`);
  expect(name).toMatch(/^č+\.pdf$/);
  expect(Buffer.byteLength(name)).toBe(254);
});

test('the desktop gets the cleaned name and the bytes, whatever form they come in', async () => {
  const saveFile = vi.fn(async () => 'cancelled');
  vi.resetModules();
  vi.stubGlobal('velmora', { window: {}, platform: { os: 'linux' }, files: { saveFile }, fs: {}, links: {} });
  const { platformProvider } = await import('./provider.ts');
  const csv = {
    buffer: new TextEncoder().encode('a;b').buffer,
    fileName: 'Stanje 1/2.csv',
    mimeType: 'text/csv'
  };
  expect(await platformProvider.files.saveFile(csv)).toBe('cancelled');
  expect(saveFile).toHaveBeenCalledWith({
    buffer: new TextEncoder().encode('a;b'),
    fileName: 'Stanje 1-2.csv'
  });
  vi.unstubAllGlobals();
});

test('time-stamps are asked for with tokens that have just begun', async () => {
  const steps: string[] = [];
  const signing = { reTimestampBatch: async () => steps.push('batch') };
  vi.resetModules();
  vi.stubGlobal('velmora', { window: {}, platform: {}, files: {}, fs: {}, links: {}, signing });
  const { platformProvider, timestampSession } = await import('./provider.ts');
  timestampSession.renew = async () => steps.push('tokens');
  await platformProvider.signing.reTimestampBatch({ filePaths: ['/tmp/a.pdf'] });
  expect(steps).toEqual(['tokens', 'batch']);
  vi.unstubAllGlobals();
});

test('a browser offers no native work and says so when asked', async () => {
  vi.resetModules();
  const { platformProvider } = await import('./provider.ts');
  expect(platformProvider.supports('NATIVE_SIGNING')).toBe(false);
  await expect(platformProvider.signing.getCertificates()).rejects.toThrow('desktop application');
});

class Input extends EventTarget {
  files: File[] = [];
  remove = vi.fn();
  click = vi.fn();
}

/** As much of a page as choosing files needs. */
function openPage() {
  const input = new Input();
  const window = new EventTarget();
  vi.stubGlobal('window', window);
  vi.stubGlobal('document', { createElement: () => input, body: { append: vi.fn() } });
  return { input, window };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a closed file chooser counts as cancelled', async () => {
  const { input } = openPage();
  const choice = openFilePicker();
  input.dispatchEvent(new Event('cancel'));
  expect(await choice).toEqual({ cancelled: true, files: [] });
  expect(input.remove).toHaveBeenCalled();
});

test('chosen files are taken however long after the returning focus they come', async () => {
  const { input, window } = openPage();
  const choice = openFilePicker();
  window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(10_000);
  input.files = [new File(['a'], 'a.txt')];
  input.dispatchEvent(new Event('change'));
  expect(await choice).toEqual({ cancelled: false, files: input.files });
});

test('a chooser that can not open rejects and leaves nothing behind', async () => {
  const { input } = openPage();
  input.click.mockImplementation(() => {
    throw new Error('blocked');
  });
  await expect(openFilePicker()).rejects.toThrow('blocked');
  expect(input.remove).toHaveBeenCalled();
});
