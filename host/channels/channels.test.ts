import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { VelmoraBridge } from '#contract/bridge.ts';
import { BrowserWindow, dialog, sender } from '../electron.double.ts';
import { emptyTemporaryFolder, temporaryFolder } from '../folders.ts';
import { removeUnfinishedFiles } from '../fresh-file.ts';
import { showMainWindow } from '../main-window.ts';
import { dispatchOpenedFiles } from '../opened-files.ts';
import { openViewerSession } from '../viewer-session.ts';
import { openChannels } from './index.ts';

vi.mock('electron', () => import('../electron.double.ts'));

const pdf = Buffer.from('%PDF-1.7 test');
const ownFiles = join(dirname(temporaryFolder), 'own-files');
let velmora: VelmoraBridge;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
  mkdirSync(ownFiles);
  showMainWindow();
  openChannels();
  await import('../../bridge/velmora.ts');
  velmora = globalThis.velmora!;
});
beforeEach(emptyTemporaryFolder);

test('no script of the page can change the bridge', () => {
  expect(() => Object.assign(velmora.files, { saveFile: null })).toThrow();
  expect(() => Object.assign(velmora, { files: null })).toThrow();
});

test('requests that overlap get their own answers', async () => {
  const contents = ['first', 'second', 'third'].map((text) => Buffer.from(text));
  const paths = await Promise.all(
    contents.map((fileBuffer) => velmora.signing.saveForSigning({ fileBuffer }))
  );
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['first', 'second', 'third']);
  const read = await Promise.all(paths.map((path) => velmora.signing.readSignedFile({ path })));
  expect(read.map((bytes) => Buffer.from(bytes!).toString())).toEqual(['first', 'second', 'third']);
});

test('only the page of the main window is heard', async () => {
  const { sender: page } = sender.current();
  const elsewhere = { url: 'https://example.org/', parent: null };
  const frame = { url: 'app://velmora/', parent: {} };
  for (const senderFrame of [elsewhere, frame]) {
    vi.spyOn(sender, 'current').mockReturnValueOnce({ sender: page, senderFrame });
    await expect(velmora.platform.deviceInfo()).rejects.toThrow('Not allowed');
  }
});

describe('saving', () => {
  const target = join(ownFiles, 'saved.pdf');

  test('writes where the user chose, and offers the kind of file', async () => {
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: target });
    expect(await velmora.files.saveFile({ buffer: pdf, fileName: 'Račun 1.pdf' })).toBe('success');
    expect(readFileSync(target)).toEqual(pdf);
    expect(await velmora.files.savedPlace()).toBe(target);
    expect(dialog.showSaveDialog.mock.lastCall?.[1]).toMatchObject({
      defaultPath: 'Račun 1.pdf',
      filters: [{ name: 'PDF', extensions: ['pdf'] }]
    });
  });

  test('tells a closed dialog from a disk that refuses and from a bad name', async () => {
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: true, filePath: '' });
    expect(await velmora.files.saveFile({ buffer: pdf, fileName: 'a' })).toBe('cancelled');
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: join(target, 'under-a-file') });
    expect(await velmora.files.saveFile({ buffer: pdf, fileName: 'a' })).toBe('failed');
    expect(await velmora.files.saveFile({ buffer: pdf, fileName: '1/2024.pdf' })).toBe('failed');
  });

  test('a large file replaces the old one only once its last part is there', async () => {
    const files = readdirSync(ownFiles).length;
    writeFileSync(target, 'old');
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: target });
    const begins = { buffer: Buffer.from('a'), fileName: 'a', continuedBy: 'f-1' };
    expect(await velmora.files.saveFile(begins)).toBe('success');
    const add = (text: string, isLast: boolean) =>
      velmora.files.saveFilePart({ id: 'f-1', buffer: Buffer.from(text), isLast });
    expect(await add('b', false)).toBe('success');
    expect(readFileSync(target, 'utf8')).toBe('old');
    expect(await add('c', true)).toBe('success');
    expect(readFileSync(target, 'utf8')).toBe('abc');
    expect(await add('d', true)).toBe('failed');

    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: target });
    await velmora.files.saveFile(begins);
    removeUnfinishedFiles();
    expect(readdirSync(ownFiles)).toHaveLength(files);
  });
});

describe('printing', () => {
  const print = (failure?: string) => {
    const job = velmora.files.printFile({ buffer: pdf, fileName: 'a.pdf' });
    return vi.waitFor(() => {
      const window = BrowserWindow.opened.at(-1)!;
      const [, done] = window.webContents.print.mock.lastCall!;
      done(failure === undefined, failure);
      return { job, window };
    }, 10_000);
  };

  test.each([
    ['a printed job', undefined, { ok: true }],
    ['a closed dialog', 'Print job canceled', { ok: false, cancelled: true }]
  ])('%s leaves neither window nor file behind', async (_case, failure, result) => {
    const { job, window } = await print(failure);
    expect(await job).toEqual(result);
    expect(window.destroy).toHaveBeenCalled();
    expect(readdirSync(temporaryFolder)).toEqual([]);
  });

  test('a failed job rejects with the reason', async () => {
    const { job } = await print('Paper jam');
    await expect(job).rejects.toThrow(/^Paper jam$/);
  });

  test('other bytes than a PDF are refused before anything is written', async () => {
    const job = velmora.files.printFile({ buffer: Buffer.from('%PDF+1.7'), fileName: 'a.pdf' });
    await expect(job).rejects.toThrow(/^buffer: expected a PDF document$/);
  });
});

describe('files for the signer', () => {
  const foreign = join(ownFiles, 'foreign.pdf');
  beforeAll(() => writeFileSync(foreign, pdf));

  test('a file outside is neither read nor copied, nor through a link', async () => {
    const link = join(temporaryFolder, 'link.pdf');
    symlinkSync(foreign, link);
    for (const path of [foreign, link]) {
      expect(await velmora.signing.readSignedFile({ path })).toBeNull();
      expect(await velmora.signing.duplicateForSigning({ fileName: path })).toBe('failed');
      expect(await velmora.signing.reTimestamp({ inputPath: path })).toMatchObject({
        Success: false,
        Message: 'invalid input'
      });
    }
  });

  test('a time-stamp never replaces a file that is there', async () => {
    const inputPath = await velmora.signing.saveForSigning({ fileBuffer: pdf });
    for (const outputPath of [inputPath, foreign, join(ownFiles, 'new.pdf')]) {
      const result = await velmora.signing.reTimestamp({ inputPath, outputPath });
      expect(result.Message).toBe('invalid input');
    }
  });

  test.each([
    ['PNG', /\.PNG$/],
    ['.jpg', /[^.]\.jpg$/],
    [undefined, /\.png$/]
  ])('a picture with the extension %s', async (extension, name) => {
    expect(await velmora.signing.writeTempImage({ buffer: pdf, extension })).toEqual({
      Success: true,
      Path: expect.stringMatching(name)
    });
  });

  test('a picture with a path for an extension is refused', async () => {
    expect(await velmora.signing.writeTempImage({ buffer: pdf, extension: '/../a' })).toEqual({
      Success: false,
      Message: 'invalid input'
    });
  });

  test('a batch above 5000 files is refused', async () => {
    const filePaths = Array(5001).fill('/a.pdf');
    expect(await velmora.signing.reTimestampBatch({ filePaths })).toEqual({
      Success: false,
      Message: 'invalid input'
    });
  });
});

test.each([
  ['a closed dialog', undefined, 'cancelled'],
  ['a folder without the export', null, 'failed'],
  ['a broken export', '{"a":', 'invalid-json'],
  ['an export with a byte-order mark', '\uFEFF\n {"a":1}\n', { data: { a: 1 }, folderPath: ownFiles }]
])('accounting export: %s', async (_case, text, answer) => {
  const canceled = text === undefined;
  if (text) writeFileSync(join(ownFiles, 'PDFExportJSON.json'), text);
  dialog.showOpenDialog.mockResolvedValueOnce({ canceled, filePaths: canceled ? [] : [ownFiles] });
  expect(await velmora.accounting.openBiznisoftImport()).toEqual(answer);
});

test('of an accounting export, the PDFs beside it are handed out, and nothing else', async () => {
  writeFileSync(join(ownFiles, 'PDFExportJSON.json'), '[]');
  writeFileSync(join(ownFiles, 'Račun 12.PDF'), pdf);
  writeFileSync(join(dirname(ownFiles), 'outside.pdf'), pdf);
  symlinkSync(join(dirname(ownFiles), 'outside.pdf'), join(ownFiles, 'link.pdf'));
  dialog.showOpenDialog.mockResolvedValueOnce({ canceled: false, filePaths: [ownFiles] });
  await velmora.accounting.openBiznisoftImport();
  const read = (fileName: string) => velmora.accounting.readBiznisoftDocument({ fileName });
  expect(Buffer.from((await read('Račun 12.PDF'))!)).toEqual(pdf);
  for (const name of ['PDFExportJSON.json', 'missing.pdf', 'link.pdf', '../outside.pdf'])
    expect(await read(name), name).toBeNull();
});

test.each([
  ['a resolution out of range', { deviceName: 'a', dpi: 49, format: 'png', mode: 'Color' }],
  ['a scanner that is not there', { deviceName: 'none', dpi: 300, format: 'png', mode: 'Color' }]
])('scanning fails for %s', async (_case, request) => {
  expect(await velmora.scanner.scan(request)).toBe('failed');
});

describe('files handed over by the system', () => {
  const [lower, upper] = [join(ownFiles, 'a.pdf'), join(ownFiles, 'B.PDF')];
  beforeAll(() => [lower, upper].forEach((path) => writeFileSync(path, pdf)));

  test('wait until the page listens; a single PDF goes to the viewer, several files to the intake', async () => {
    const toViewer = vi.fn();
    const toIntake = vi.fn();
    await dispatchOpenedFiles([lower]);
    await dispatchOpenedFiles([upper]);
    const stopViewer = velmora.fs.onViewerOpenFile(toViewer);
    const stopIntake = velmora.fs.onContextMenuFiles(toIntake);
    await expect.poll(() => toViewer).toHaveBeenCalledTimes(2);
    expect(toViewer.mock.lastCall![0].files).toMatchObject([
      { name: 'B.PDF', path: upper, size: pdf.length }
    ]);

    await dispatchOpenedFiles([lower, upper]);
    expect(toViewer).toHaveBeenCalledTimes(2);
    const { items } = toIntake.mock.lastCall![0];
    const { results } = await velmora.fs.readContextFiles(items);
    expect(results.map(({ name }) => name)).toEqual(['a.pdf', 'B.PDF']);

    stopViewer();
    stopIntake();
    await dispatchOpenedFiles([lower]);
    expect(toViewer).toHaveBeenCalledTimes(2);
  });

  test('an edited PDF takes its place again, unless another program has written it', async () => {
    const own = join(ownFiles, 'own.pdf');
    const link = join(ownFiles, 'link-to-own.pdf');
    writeFileSync(own, pdf, { mode: 0o640 });
    symlinkSync(own, link);
    const [edited, later] = [Buffer.from('%PDF-1.7 edited'), Buffer.from('%PDF-1.7 edited again')];
    const save = (id: string, buffer: Buffer) => velmora.fs.saveViewerFile({ id, buffer });

    const { id } = await openViewerSession(link);
    expect(await save(id, edited)).toBe('success');
    expect(await save(id, later)).toBe('success');
    expect(readFileSync(own)).toEqual(later);
    expect(lstatSync(link).isSymbolicLink()).toBe(true);
    expect(statSync(own).mode & 0o777).toBe(0o640);
    // Opened twice, it is one document, whose edits don't refuse each other.
    expect((await openViewerSession(own)).id).toBe(id);

    writeFileSync(own, 'what somebody else wrote');
    expect(await save(id, edited)).toBe('changed');
    expect((await openViewerSession(own)).id).not.toBe(id);
    expect(readFileSync(own, 'utf8')).toBe('what somebody else wrote');
    rmSync(own);
    expect(await save(id, edited)).toBe('success');

    expect(await save('0a-1b', later)).toBe('failed');
    expect(readFileSync(own)).toEqual(edited);
    expect(readdirSync(ownFiles).filter((name) => name.startsWith('.'))).toEqual([]);
  });

  test('a PDF that can’t be written where it lies is saved where the user says, and stays there', async () => {
    const [own, copy] = [join(ownFiles, 'locked.pdf'), join(ownFiles, 'copy.pdf')];
    writeFileSync(own, pdf);
    const { id } = await openViewerSession(own, { canWrite: false });
    const save = (text: string) => velmora.fs.saveViewerFile({ id, buffer: Buffer.from(text) });
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: true });
    expect(await save('%PDF-1.7 one')).toBe('cancelled');
    dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: copy });
    expect([await save('%PDF-1.7 one'), await save('%PDF-1.7 two')]).toEqual([
      { savedAs: 'copy.pdf' },
      'success'
    ]);
    expect([readFileSync(own), readFileSync(copy, 'utf8')]).toEqual([Buffer.from(pdf), '%PDF-1.7 two']);
  });

  test('can be read by no other name than the one that the host gave', async () => {
    const nothing = { results: [], skipped: [] };
    expect(await velmora.fs.readContextFiles([lower])).toEqual(nothing);
    expect(await velmora.fs.readContextFiles(['0a-1b'])).toEqual(nothing);
  });
});
