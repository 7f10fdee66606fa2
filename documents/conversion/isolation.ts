import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';

/** What an office program needs of a system, and nobody's documents. */
const systemPlaces = [
  ...['/usr', '/bin', '/sbin', '/lib', '/lib32', '/lib64', '/proc', '/dev/null', '/dev/urandom'],
  ...[
    '/etc/alternatives',
    '/etc/fonts',
    '/etc/ld.so.cache',
    '/etc/libreoffice',
    '/etc/localtime',
    '/var/cache/fontconfig'
  ],
  ...['.fonts', '.local/share/fonts'].map((folder) => join(homedir(), folder))
];

/**
 * Builds a system in which there is nothing but the places named, and starts the program there. Other processes are
 * listed in /proc, but the kernel lets nobody see their files from here.
 */
const script = `
set -e
root=$1 places=$2
shift 2
mount -t tmpfs none "$root"
mkdir "$root/tmp"
printf '%s\\n' "$places" | while IFS= read -r place; do
  [ -e "$place" ] || continue
  mkdir -p "$root$(dirname "$place")"
  if [ -L "$place" ]; then cp -P "$place" "$root$place"; continue; fi
  if [ -d "$place" ]; then mkdir -p "$root$place"; else : > "$root$place"; fi
  mount --rbind "$place" "$root$place"
done
PATH="$PATH:/usr/sbin:/sbin" exec chroot "$root" "$@"`;

type Command = { program: string; args: string[] };

/** On Linux: a program that reaches no network, and of all files only those in its folder. */
export async function inIsolation({ program, args }: Command, emptyFolder: string, ownFolder: string) {
  const places = [...systemPlaces, await installationOf(program), ownFolder];
  return {
    program: 'unshare',
    args: ['-r', '-n', '-m', '--', 'sh', '-c', script, 'sh', emptyFolder, places.join('\n'), program, ...args]
  };
}

/** What is installed outside the system's own folders: a whole folder, or a single file. */
async function installationOf(program: string) {
  const folders = isAbsolute(program) ? [''] : (process.env.PATH ?? '').split(delimiter);
  for (const folder of folders) {
    const path = await realpath(join(folder, program)).catch(() => undefined);
    if (!path) continue;
    return basename(dirname(path)) === 'program' ? dirname(dirname(path)) : path;
  }
  return '/usr';
}
