import { readFileSync } from 'node:fs';
import type { DevTools } from './devtools.ts';
import { messageText } from './message-text.ts';
import { joinWorlds } from './page/join-worlds.ts';
import { runPreload } from './page/run-preload.ts';
import { withholdBrowserShortcuts } from './page/withhold-browser-shortcuts.ts';

const worldName = 'preload';

/** From now on every document of the page finds what Electron would have put there, before its own scripts run. */
export async function preparePage(page: DevTools, preloadPath: string | undefined): Promise<void> {
  const runFirst = (source: string, world?: string) =>
    page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world });

  await page.send('Runtime.enable');
  await page.send('Runtime.addBinding', { name: 'tellHost', executionContextName: worldName });
  await runFirst(`(${withholdBrowserShortcuts})()`, worldName);
  if (!preloadPath) return;

  await runFirst(`(${joinWorlds})('to-page', 'to-preload')`);
  const surroundings = [
    `joinWorlds: ${joinWorlds}`,
    `messageText: ${messageText}`,
    `platform: ${JSON.stringify(process.platform)}`,
    `preload(require, process) {\n${readFileSync(preloadPath, 'utf8')}\n}`
  ];
  await runFirst(`(${runPreload})({ ${surroundings.join(',\n')} })`, worldName);
}
