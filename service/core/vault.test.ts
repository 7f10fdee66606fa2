import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { Vault } from './vault.ts';

const folders: string[] = [];
const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-vault-'));
  folders.push(folder);
  return folder;
};
afterAll(() => folders.forEach((folder) => rmSync(folder, { recursive: true })));

test('a secret opens after a restart, but neither changed nor without its key', () => {
  const folder = newFolder();
  const sealed = new Vault(folder).seal('šifra');
  expect(sealed).not.toContain('šifra');
  expect(new Vault(folder).open(sealed)).toBe('šifra');
  expect(new Vault(folder).open(`${sealed.slice(0, -3)}AAA`)).toBeUndefined();
  expect(new Vault(newFolder()).open(sealed)).toBeUndefined();
  expect(new Vault(folder).open('nekada otvoren tekst')).toBeUndefined();
  if (process.platform !== 'win32') expect(statSync(join(folder, 'secrets.key')).mode & 0o077).toBe(0);
});
