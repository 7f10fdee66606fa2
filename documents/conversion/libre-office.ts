import { existsSync } from 'node:fs';
import { copyFile, mkdtemp, rename, rm } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ConversionFailure } from './conversion-failure.ts';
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

/**
 * Lets LibreOffice write `input` anew, as the kind of file that the output's name says. `from` is what the input is
 * where its name doesn't tell.
 */
export async function convertWithOffice(input: string, output: string, from = extname(input).slice(1)) {
  // Named after the output, so that the caller finds it should this program be ended.
  const folder = await mkdtemp(`${resolve(output)}-`);
  try {
    const kind = extname(output).slice(1);
    const copy = join(folder, `in.${from}`);
    const profile = join(folder, 'profile');
    await copyFile(input, copy);
    await writeOfficeProfile(profile);
    await runOffice([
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
    ]);
    const result = join(folder, 'result', `in.${kind}`);
    // It ends well also when it couldn't read the document.
    if (!existsSync(result)) {
      throw new ConversionFailure('OFFICE_UNSUPPORTED_FILE', 'The document could not be read');
    }
    await rename(result, output);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Draws each slide into a PNG file of the folder. */
export async function drawSlides(input: string, folder: string, from?: string): Promise<void> {
  const pdf = join(folder, 'slides.pdf');
  await convertWithOffice(input, pdf, from);
  await run('pdftoppm', ['-png', '-r', '110', pdf, join(folder, 'slide')], drawingMs);
  await rm(pdf);
}

/** Whether LibreOffice is there, and poppler, which draws the slides. */
export async function findEngines() {
  const [office, drawing] = await Promise.all([
    answers(officeProgram(), ['--version']),
    answers('pdftoppm', ['-v'])
  ]);
  return { office, drawing };
}

async function runOffice(args: string[]) {
  const program = officeProgram();
  if (await canLeaveNetwork()) return run('unshare', ['-r', '-n', '--', program, ...args], conversionMs);
  return run(program, args, conversionMs);
}

let leavesNetwork: Promise<boolean> | undefined;

/** Linux can start a program without a network, unless the machine forbids it to ordinary users. */
function canLeaveNetwork() {
  leavesNetwork ??=
    process.platform === 'linux' ? answers('unshare', ['-r', '-n', 'true']) : Promise.resolve(false);
  return leavesNetwork;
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
