import { join } from 'node:path';
import { app } from '../electron.ts';
import { applicationFolder } from '../folders.ts';
import { findOfficeProgram, findSignerProgram } from './find-program.ts';

const packagedHelpers = join(process.resourcesPath ?? '', 'helpers');

/** The program, with the arguments that start it. */
export function signerCommand(): string[] {
  return app.isPackaged ? [findSignerProgram(packagedHelpers)] : fromSource('signer');
}

export function officeCommand(): string[] {
  return app.isPackaged ? [findOfficeProgram(packagedHelpers)] : fromSource('office');
}

/** Electron's own program runs no TypeScript, but the pinned Node does. */
function fromSource(helper: string) {
  const node = join(
    applicationFolder,
    'node_modules/node/bin',
    process.platform === 'win32' ? 'node.exe' : 'node'
  );
  return [node, join(applicationFolder, 'helpers', helper, 'main.ts')];
}
