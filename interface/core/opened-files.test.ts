import { expect, test } from 'vitest';
import type { HandedOverItem, ViewerFile } from '#contract/bridge.ts';
import { platformProvider } from '#platform/provider.ts';
import { openedFiles } from './opened-files.svelte.ts';

const file = (name: string, canWrite = true): ViewerFile => ({
  id: `id of ${name}`,
  canWrite,
  name,
  path: `/${name}`,
  buffer: new Uint8Array(3),
  size: 3
});

test('what the system hands over waits until a company takes it, once', () => {
  let open!: (event: { files: [ViewerFile] }) => void;
  let handOver!: (event: { items: HandedOverItem[] }) => void;
  Object.assign(platformProvider.handedOver, {
    onViewerFile: (callback: typeof open) => (open = callback),
    onFiles: (callback: typeof handOver) => (handOver = callback)
  });
  openedFiles.follow();

  open({ files: [file('a.pdf')] });
  open({ files: [file('b.PDF', false)] });
  handOver({ items: [{ id: '1', name: 'ugovor.docx' }] });
  handOver({ items: [{ id: '2', name: 'racuni' }] });
  expect(openedFiles.names).toEqual(['a.pdf', 'b.PDF', 'ugovor.docx', 'racuni']);
  expect(openedFiles.take().map(({ viewerId }) => viewerId)).toEqual(['id of a.pdf', 'id of b.PDF']);
  expect(openedFiles.takeItems().map(({ id }) => id)).toEqual(['1', '2']);
  expect(openedFiles.names).toEqual([]);
});
