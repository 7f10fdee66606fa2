import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rename, rm } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ConversionFailure } from './conversion-failure.ts';

/** Places of the usual installers, which don't put the program on the path. */
const installedPrograms = [
  'C:\\Program Files\\LibreOffice\\program\\soffice.com',
  '/Applications/LibreOffice.app/Contents/MacOS/soffice'
];

export async function convertToPdf(input: string, output: string): Promise<void> {
  // Named after the output, so that the caller finds it should this program be ended.
  const folder = await mkdtemp(`${resolve(output)}-`);
  try {
    await run(process.env.VELMORA_SOFFICE ?? installedPrograms.find(existsSync) ?? 'soffice', [
      // LibreOffice runs once for each profile; one of its own lets conversions run side by side.
      `-env:UserInstallation=${pathToFileURL(join(folder, 'profile'))}`,
      '--headless',
      '--norestore',
      '--nolockcheck',
      '--convert-to',
      'pdf',
      '--outdir',
      folder,
      input
    ]);
    const pdf = join(folder, `${basename(input, extname(input))}.pdf`);
    // It ends well also when it couldn't read the document.
    if (!existsSync(pdf)) {
      throw new ConversionFailure('OFFICE_CONVERSION_FAILED', 'The document could not be read');
    }
    await rename(pdf, output);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Draws each slide into a PNG file of the folder. */
export async function drawSlides(input: string, folder: string): Promise<void> {
  const pdf = join(folder, 'slides.pdf');
  await convertToPdf(input, pdf);
  await run('pdftoppm', ['-png', '-r', '110', pdf, join(folder, 'slide')]);
  await rm(pdf);
}

function run(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe'], windowsHide: true });
    let complaint = '';
    child.stderr.setEncoding('utf8').on('data', (text: string) => (complaint += text));
    child.on('error', () =>
      reject(new ConversionFailure('OFFICE_ENGINE_MISSING', `"${program}" is not installed on this computer`))
    );
    child.on('close', (code) => {
      if (code === 0) resolve();
      else reject(new ConversionFailure('OFFICE_CONVERSION_FAILED', complaint.trim() || `${program} failed`));
    });
  });
}
