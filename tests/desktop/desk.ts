import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { PDFDocument } from '@cantoo/pdf-lib';
import { chromium } from 'playwright-core';
import { startService } from '#service/start.ts';
import { copySamples } from '#service/temporary.ts';

export type Desk = Awaited<ReturnType<typeof prepareDesk>>;

/** A user's place of work: a screen, a service, certificates, and a folder for everything that is kept. */
export async function prepareDesk(samplesFolder: string) {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-desk-'));
  const at = (name: string) => join(folder, name);
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1440x900x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe']
  });
  const [[display]] = await Promise.all([
    once(screen.stdio[3]!, 'data'),
    copySamples(samplesFolder, at('data')),
    answerForTheUser(at('programs'), at('saved.pdf'), at('opened-addresses'))
  ]);
  const service = await startService({
    dataFolder: at('data'),
    port: 0,
    samples: false,
    origins: ['https://velmora.localhost']
  });

  /** Starts the application as a user does; a running one takes the files over. */
  const start = (...files: string[]) =>
    spawn(process.execPath, ['scripts/desktop.mjs', '--remote-debugging-port=0', ...files], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        DISPLAY: `:${String(display).trim()}`,
        PATH: `${at('programs')}${delimiter}${process.env.PATH}`,
        XDG_CONFIG_HOME: at('settings'),
        VELMORA_API: `${service.address}/v1`,
        VELMORA_CERTIFICATES: at('data/certificates'),
        VELMORA_PRINT_TO: at('printed.pdf')
      }
    });

  return {
    at,
    start,
    async writePdf(name: string, text: string) {
      const document = await PDFDocument.create();
      document.addPage([595, 842]).drawText(text);
      await writeFile(at(name), await document.save());
      return at(name);
    },
    /** Starts the application and takes a look at its window. */
    async open(...files: string[]) {
      const portFile = at('settings/velmora/chromium/DevToolsActivePort');
      await rm(portFile, { force: true });
      const application = start(...files);
      while (!existsSync(portFile)) {
        if (application.exitCode !== null) throw new Error('The application ended before it had a window');
        await wait(50);
      }
      const [port] = (await readFile(portFile, 'utf8')).split('\n');
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const context = browser.contexts()[0]!;
      const page = context.pages()[0] ?? (await context.waitForEvent('page'));
      await page.waitForURL('https://velmora.localhost/**');
      return {
        page,
        async close() {
          await page.evaluate(() => velmora!.window.close()).catch(() => {});
          if (application.exitCode === null) await once(application, 'exit');
        }
      };
    },
    async clear() {
      screen.kill();
      await service.stop();
      await rm(folder, { recursive: true, force: true });
    }
  };
}

/** Programs of the system ask where to save and show web addresses; these answer for the user and take notes. */
async function answerForTheUser(programs: string, savedFile: string, openedAddresses: string) {
  await mkdir(programs);
  for (const [name, command] of [
    ['zenity', `echo "${savedFile}"`],
    ['xdg-open', `echo "$1" >> "${openedAddresses}"`]
  ] as const) {
    await writeFile(join(programs, name), `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  }
}
