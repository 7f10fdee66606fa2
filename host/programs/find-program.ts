import { existsSync } from 'node:fs';
import { join } from 'node:path';

type Machine = { platform: string; arch: string };

export function findSignerProgram(helpersFolder: string, machine: Machine = process): string {
  const path = findProgram(helpersFolder, 'signer', machine);
  console.log('exePath', path);
  return path;
}

export function findOfficeProgram(helpersFolder: string, machine: Machine = process): string {
  return findProgram(helpersFolder, 'velmora-office', machine);
}

function findProgram(helpersFolder: string, name: string, { platform, arch }: Machine): string {
  const program = platform === 'win32' ? `${name}.exe` : name;
  return (
    subfolders(platform, arch)
      .map((subfolder) => join(helpersFolder, subfolder, program))
      .find((path) => existsSync(path)) ?? join(helpersFolder, program)
  );
}

function subfolders(platform: string, arch: string) {
  if (platform === 'darwin') return arch === 'x64' ? ['mac-x64', 'mac'] : ['mac'];
  return [platform === 'win32' ? 'win' : 'linux'];
}
