import { expect, test } from 'vitest';
import { LazyTree } from './lazy-tree.svelte.ts';

type Folder = { id: string };
const folders: Record<string, string[]> = {
  top: ['invoices', 'staff'],
  invoices: ['2025', '2026'],
  '2026': []
};

function folderTree() {
  const asked: string[] = [];
  const failing = new Set<string>();
  const tree = new LazyTree<Folder>({
    load: async (folder) => {
      const name = folder?.id ?? 'top';
      asked.push(name);
      await Promise.resolve();
      if (failing.has(name)) throw new Error('no answer');
      return folders[name]!.map((id) => ({ id }));
    }
  });
  return { tree, asked, failing, shown: () => tree.shown.map(({ id }) => id) };
}

test('a level is asked for once, when it is first opened', async () => {
  const { tree, asked, shown } = folderTree();
  await tree.restart();
  const invoices = tree.shown[0]!;
  await Promise.all([tree.open(invoices), tree.open(invoices)]);
  expect(shown()).toEqual(['invoices', '2025', '2026', 'staff']);
  tree.close(invoices);
  expect(shown()).toEqual(['invoices', 'staff']);
  await tree.open(invoices);
  expect(asked).toEqual(['top', 'invoices']);
});

test('a level that failed can be loaded again, and the rest stays', async () => {
  const { tree, failing, shown } = folderTree();
  await tree.restart();
  const invoices = tree.shown[0]!;
  failing.add('invoices');
  await tree.open(invoices);
  expect(tree.branchOf(invoices)).toMatchObject({ hasFailed: true, isLoading: false });
  expect(shown()).toEqual(['invoices', 'staff']);
  failing.clear();
  await tree.load(invoices);
  expect(tree.branchOf(invoices).hasFailed).toBe(false);
  expect(shown()).toContain('2025');
});

test('the answer to an earlier tree is dropped', async () => {
  const { tree, shown } = folderTree();
  const old = tree.restart();
  folders.top = ['contracts'];
  const current = tree.restart();
  await Promise.all([old, current]);
  expect(shown()).toEqual(['contracts']);
  folders.top = ['invoices', 'staff'];
});

test('a folder that comes while its level loads is there in the end', async () => {
  const answers = [['staff'], ['staff', 'contracts']];
  const tree = new LazyTree<Folder>({ load: async () => answers.shift()!.map((id) => ({ id })) });
  await Promise.all([tree.load(), tree.load()]);
  expect(tree.shown).toEqual([{ id: 'staff' }, { id: 'contracts' }]);
});

test('the way to a folder is opened as far as it exists', async () => {
  const { tree, shown } = folderTree();
  await tree.restart();
  await tree.reveal(['invoices', '2026', 'gone']);
  expect(shown()).toEqual(['invoices', '2025', '2026', 'staff']);
  expect(tree.branchOf({ id: '2026' }).isOpen).toBe(true);
});
