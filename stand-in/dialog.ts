import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The desktop's own small programs show the dialogs; each prints the chosen path, or ends with 1 when cancelled. */
type Question = { kind: 'save' | 'folder'; path: string; filters: Electron.FileFilter[] };

const programs: { [name: string]: (question: Question) => string[] } = {
  zenity: ({ kind, path, filters }) => [
    '--file-selection',
    `--filename=${path}`,
    ...(kind === 'save' ? ['--save'] : ['--directory']),
    ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions)}`)
  ],
  kdialog: ({ kind, path, filters }) =>
    kind === 'save'
      ? [
          '--getsavefilename',
          path,
          ...filters.map(({ name, extensions }) => `${name} (${patterns(extensions)})`)
        ]
      : ['--getexistingdirectory', path]
};

const patterns = (extensions: string[]) => extensions.map((extension) => `*.${extension}`).join(' ');

export const dialog = {
  async showSaveDialog(_window: unknown, options: Electron.SaveDialogOptions) {
    const path = join(homedir(), options.defaultPath ?? '');
    const filePath = await ask({ kind: 'save', path, filters: options.filters ?? [] });
    return { canceled: !filePath, filePath };
  },
  /** The host lets the user choose folders alone. */
  async showOpenDialog(_window: unknown, _options: Electron.OpenDialogOptions) {
    const folder = await ask({ kind: 'folder', path: `${homedir()}/`, filters: [] });
    return { canceled: !folder, filePaths: folder ? [folder] : [] };
  }
};

async function ask(question: Question): Promise<string> {
  for (const [program, argumentsFor] of Object.entries(programs)) {
    const chosen = await run(program, argumentsFor(question));
    if (chosen !== undefined) return chosen;
  }
  throw new Error(`Choosing a place needs one of these programs: ${Object.keys(programs).join(', ')}`);
}

/** Answers nothing where the program isn't installed, and an empty text when the user cancelled. */
function run(program: string, args: string[]) {
  return new Promise<string | undefined>((resolve, reject) =>
    execFile(program, args, (error, output) => {
      if (error?.code === 'ENOENT') resolve(undefined);
      else if (error && error.code !== 1) reject(error);
      else resolve(error ? '' : output.replace(/\n$/, ''));
    })
  );
}
