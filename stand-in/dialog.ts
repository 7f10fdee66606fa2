import { execFile, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, parse } from 'node:path';

/** The desktop's own small programs show the dialogs; each prints the chosen path, or ends with 1 when cancelled. */
type Question = { kind: 'save' | 'folder'; path: string; filters: Electron.FileFilter[] };

const programs: { [name: string]: (question: Question) => string[] } = {
  zenity: ({ kind, path, filters }) => [
    '--file-selection',
    `--filename=${path}`,
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : ['--directory']),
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
    const chosen = await ask({ kind: 'save', path, filters: options.filters ?? [] });
    const filePath = chosen ?? (await findPlaceInDownloads(basename(path)));
    return { canceled: !filePath, filePath };
  },
  /** The host lets the user choose folders alone. */
  async showOpenDialog(_window: unknown, _options: Electron.OpenDialogOptions) {
    const folder = await ask({ kind: 'folder', path: `${homedir()}/`, filters: [] });
    if (folder === undefined) {
      throw new Error(`Choosing a folder needs one of these programs: ${Object.keys(programs).join(', ')}`);
    }
    return { canceled: !folder, filePaths: folder ? [folder] : [] };
  },
  /** Only tells: the host asks so only after `will-prevent-unload`, which never comes. */
  showMessageBoxSync(
    _window: unknown,
    { message, detail = '', buttons = [], cancelId = 0 }: Electron.MessageBoxSyncOptions
  ) {
    const text = `${message}\n\n${detail}`;
    const answer = spawnSync('zenity', [
      '--error',
      '--no-markup',
      `--text=${text}`,
      `--ok-label=${buttons[0] ?? 'OK'}`
    ]);
    if (answer.error && spawnSync('kdialog', ['--error', text]).error) console.error(text);
    return cancelId;
  }
};

/** Answers nothing where no program can ask, and an empty text when the user cancelled. */
async function ask(question: Question): Promise<string | undefined> {
  for (const [program, argumentsFor] of Object.entries(programs)) {
    const chosen = await run(program, argumentsFor(question));
    if (chosen !== undefined) return chosen;
  }
}

/** A browser that doesn't ask puts files there, too. */
async function findPlaceInDownloads(fileName: string): Promise<string> {
  const folder = join(homedir(), 'Downloads');
  await mkdir(folder, { recursive: true });
  const { name, ext } = parse(fileName);
  let path = join(folder, fileName);
  for (let number = 1; existsSync(path); number += 1) path = join(folder, `${name} (${number})${ext}`);
  console.log(`Saving to ${path}`);
  return path;
}

function run(program: string, args: string[]) {
  return new Promise<string | undefined>((resolve, reject) =>
    execFile(program, args, (error, output) => {
      if (error?.code === 'ENOENT') resolve(undefined);
      else if (error && error.code !== 1) reject(error);
      else resolve(error ? '' : output.replace(/\n$/, ''));
    })
  );
}
