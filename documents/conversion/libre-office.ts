import { existsSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Language } from '#contract/shapes.ts';
import { ConversionFailure } from './conversion-failure.ts';
import { withoutFileLinks } from './file-links.ts';
import { inIsolation } from './isolation.ts';
import { hasPassword } from './office-kind.ts';
import { writeOfficeProfile } from './office-profile.ts';
import { ProgramFailure, runProgram } from './run-program.ts';

/** Shorter than the host waits for its converter, so that nothing outlives the converter. */
const conversionMs = 140_000;
const drawingMs = 30_000;

/** Places of the usual installers, which don't put the program on the path. */
const installedPrograms = [
  'C:\\Program Files\\LibreOffice\\program\\soffice.com',
  '/Applications/LibreOffice.app/Contents/MacOS/soffice'
];
const officeProgram = () => process.env.VELMORA_SOFFICE ?? installedPrograms.find(existsSync) ?? 'soffice';

type Wish = {
  /** Of whoever reads the result. */
  language?: Language;
  /** What the input is where its name doesn't tell. */
  from?: string;
};

/** Lets LibreOffice write `input` anew, as the kind of file that the output's name says. */
export async function convertWithOffice(
  input: string,
  output: string,
  { language = 'en', from = extname(input).slice(1) }: Wish = {}
) {
  // Named after the output, so that the caller finds it should this program be ended.
  const folder = await mkdtemp(`${resolve(output)}-`);
  try {
    const kind = extname(output).slice(1);
    const copy = join(folder, `in.${from}`);
    const profile = join(folder, 'profile');
    await writeOfficeProfile(profile, language);
    // Documents come from strangers, and name files whose content they would like to see.
    const isIsolated = await canIsolate();
    if (isIsolated) await copyFile(input, copy);
    else await writeFile(copy, cleaned(await readFile(input)));
    const args = [
      // LibreOffice runs once for each profile; one of its own lets conversions run side by side.
      `-env:UserInstallation=${pathToFileURL(profile)}`,
      '--headless',
      '--norestore',
      '--nolockcheck',
      '--convert-to',
      kind,
      '--outdir',
      join(folder, 'result'),
      copy
    ];
    if (isIsolated) await runIsolated(args, folder, conversionMs);
    else await run(officeProgram(), args, conversionMs);
    const result = join(folder, 'result', `in.${kind}`);
    // It ends well also when it couldn't read the document.
    if (!existsSync(result)) {
      if (hasPassword(await readFile(input))) {
        throw new ConversionFailure('OFFICE_ENCRYPTED', 'The document is protected by a password');
      }
      throw new ConversionFailure('OFFICE_UNSUPPORTED_FILE', 'The document could not be read');
    }
    await rename(result, output);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

function cleaned(file: Uint8Array) {
  const copy = withoutFileLinks(file);
  if (!copy) throw new ConversionFailure('OFFICE_UNSUPPORTED_FILE', 'The document could not be read');
  return copy;
}

/** Draws each slide into a PNG file of the folder. */
export async function drawSlides(input: string, folder: string, wish?: Wish): Promise<void> {
  const pdf = join(folder, 'slides.pdf');
  await convertWithOffice(input, pdf, wish);
  await run('pdftoppm', ['-png', '-r', '110', pdf, join(folder, 'slide')], drawingMs);
  await rm(pdf);
}

let engines: Promise<{ office: boolean; drawing: boolean }> | undefined;

/** Whether LibreOffice is there, and poppler, which draws the slides. */
export const findEngines = () => (engines ??= lookForEngines());

async function lookForEngines() {
  const [office, drawing] = await Promise.all([
    answers(officeProgram(), ['--version']),
    answers('pdftoppm', ['-v'])
  ]);
  // Somebody may install them while this runs.
  if (!office || !drawing) engines = undefined;
  return { office, drawing };
}

/** `folder` is all that the program sees of people's files. */
async function runIsolated(args: string[], folder: string, timeoutMs: number) {
  const emptyFolder = join(folder, 'system');
  await mkdir(emptyFolder);
  const command = await inIsolation({ program: officeProgram(), args }, emptyFolder, folder);
  await run(command.program, command.args, timeoutMs);
}

let isolates: Promise<boolean> | undefined;

/** Linux can hide network and files from a program, unless the machine forbids that to ordinary users. */
const canIsolate = () =>
  (isolates ??= process.platform === 'linux' ? tryIsolation() : Promise.resolve(false));

async function tryIsolation() {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-isolation-'));
  try {
    await runIsolated(['--version'], folder, 20_000);
    return true;
  } catch {
    // Without the program nobody knows yet.
    if (!(await findEngines()).office) isolates = undefined;
    return false;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const answers = (program: string, args: string[]) =>
  runProgram(program, args, { timeoutMs: 20_000 }).then(
    () => true,
    () => false
  );

async function run(program: string, args: string[], timeoutMs: number) {
  try {
    await runProgram(program, args, { timeoutMs });
  } catch (error) {
    if (!(error instanceof ProgramFailure)) throw error;
    throw new ConversionFailure(codes[error.fault], error.message);
  }
}

const codes = {
  missing: 'OFFICE_ENGINE_MISSING',
  'too-slow': 'OFFICE_TIMEOUT',
  failed: 'OFFICE_CONVERSION_FAILED'
} as const;
