import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build, type Plugin } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url));
const { platform, arch } = process;
const systemFolder =
  { win32: 'win', darwin: arch === 'x64' ? 'mac-x64' : 'mac' }[platform as string] ?? 'linux';

const helpers = { signer: 'helpers/signer/main.ts', 'velmora-office': 'helpers/office/main.ts' };

/** The helpers read these at run time; they lie beside the programs. */
const modulesWithFiles = ['@expo-google-fonts/nunito'];

/**
 * Makes the helper programs for the system that this runs on: each is a copy of the pinned Node with the
 * helper inside, so that the installed application needs nothing else to run them.
 */
export async function makeHelperPrograms() {
  const target = join(root, 'host/build/helpers', systemFolder);
  rmSync(target, { recursive: true, force: true });
  await makeHelperProgram('signer', target);
  await makeHelperProgram('velmora-office', target);
  if (platform === 'win32') makeUpdateSplash();
}

/** Answers where the program lies. */
export async function makeHelperProgram(name: keyof typeof helpers, target: string) {
  for (const module of modulesWithFiles) {
    cpSync(join(root, 'node_modules', module), join(target, 'modules', module), { recursive: true });
  }
  const work = join(target, 'in-work');
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    ssr: { noExternal: true },
    plugins: [bringOwnFiles(target)],
    build: {
      ssr: helpers[name],
      target: 'node24',
      outDir: work,
      emptyOutDir: true,
      minify: true,
      rolldownOptions: { output: { entryFileNames: 'program.js', codeSplitting: false } }
    }
  });
  writeFileSync(join(work, 'start.cjs'), startScript(readFileSync(join(work, 'program.js'), 'utf8')));

  const blob = join(work, 'program.blob');
  const settings = { main: join(work, 'start.cjs'), output: blob, disableExperimentalSEAWarning: true };
  writeFileSync(join(work, 'settings.json'), JSON.stringify(settings));
  execFileSync(process.execPath, ['--experimental-sea-config', join(work, 'settings.json')]);

  const program = join(target, platform === 'win32' ? `${name}.exe` : name);
  copyFileSync(process.execPath, program);
  chmodSync(program, 0o755);
  // Node's own signature no longer fits; the packager signs the program anew.
  if (platform === 'darwin') execFileSync('codesign', ['--remove-signature', program]);
  const fuse = ['--sentinel-fuse', 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2'];
  const segment = platform === 'darwin' ? ['--macho-segment-name', 'NODE_SEA'] : [];
  execFileSync(
    'npx',
    ['--yes', 'postject@1.0.0-alpha.6', program, 'NODE_SEA_BLOB', blob, ...fuse, ...segment],
    { shell: platform === 'win32', stdio: ['ignore', 'ignore', 'pipe'] }
  );
  rmSync(work, { recursive: true });
  return program;
}

/** What a module reads from its own folder lies beside the program, which takes the place of that folder. */
const bringOwnFiles = (target: string): Plugin => ({
  name: 'own-files',
  transform(code, id) {
    for (const [, file] of code.matchAll(/new URL\(['"]\.\/([\w.-]+)['"], import\.meta\.url\)/g))
      copyFileSync(join(dirname(id), file!), join(target, file!));
  }
});

/** Every Windows has this compiler, and what it makes runs without anything else. */
function makeUpdateSplash() {
  const folder = join(root, 'host/build/updater');
  mkdirSync(folder, { recursive: true });
  execFileSync(join(process.env.WINDIR!, 'Microsoft.NET/Framework64/v4.0.30319/csc.exe'), [
    '/nologo',
    '/codepage:65001',
    '/target:winexe',
    `/out:${join(folder, 'VelmoraUpdateSplash.exe')}`,
    join(root, 'host/packaging/VelmoraUpdateSplash.cs')
  ]);
}

/** Such a program starts with a plain script, which can't hold a module, but can import one from text. */
function startScript(module: string) {
  const besideProgram = `
    import { dirname } from 'node:path';
    import { pathToFileURL } from 'node:url';
    const besideProgram = {
      url: pathToFileURL(process.execPath).href,
      dirname: dirname(process.execPath),
      resolve: (name) => new URL('modules/' + name, pathToFileURL(process.execPath)).href
    };`;
  const text = besideProgram + module.replaceAll('import.meta', 'besideProgram');
  return `import('data:text/javascript;base64,${Buffer.from(text).toString('base64')}');`;
}
