import { openChannels } from './channels/index.ts';
import { allowWasmInPages, limitPermissions } from './content-security.ts';
import { openDeepLink } from './deep-links.ts';
import { app } from './electron.ts';
import { emptyTemporaryFolder } from './folders.ts';
import { removeUnfinishedFiles } from './fresh-file.ts';
import { showMainWindow } from './main-window.ts';
import { setMenu } from './menu.ts';
import { dispatchOpenedFiles } from './opened-files.ts';
import { keepLinksInPlace } from './outside-links.ts';
import { registerPageScheme, servePage } from './page-server.ts';
import { readStartArguments, type HandedOver } from './start-arguments.ts';
import { watchForUpdates } from './updates/updater.ts';

// An unpackaged start names the application's folder first.
const given = process.argv.slice(app.isPackaged ? 1 : 2);
const handedOver = readStartArguments(given, process.cwd());

// A second start passes on what it was given, because its arguments arrive reordered and mixed with others.
if (app.requestSingleInstanceLock(handedOver)) start();
else app.quit();

function start() {
  emptyTemporaryFolder();
  registerPageScheme();
  if (app.isPackaged) app.setAsDefaultProtocolClient('velmora');
  // Windows shows notices only under the id by which the installer registered the application.
  app.setAppUserModelId('rs.kalmeri.velmora');

  app.on('second-instance', (_event, _arguments, _workingDirectory, passedOn) =>
    open(passedOn as HandedOver)
  );
  // macOS names files and links by events, also the ones that start the application.
  app.on('open-file', (event, path) => {
    event.preventDefault();
    open({ paths: [path], links: [] });
  });
  app.on('open-url', (event, link) => {
    event.preventDefault();
    open({ paths: [], links: [link] });
  });
  app.on('activate', showMainWindow);
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  app.on('quit', emptyTemporaryFolder);
  app.on('quit', removeUnfinishedFiles);

  app.whenReady().then(() => {
    setMenu();
    keepLinksInPlace();
    allowWasmInPages();
    limitPermissions();
    servePage();
    openChannels();
    open(handedOver);
    return watchForUpdates();
  });
}

function open({ paths, links }: HandedOver) {
  if (app.isReady()) showMainWindow();
  for (const link of links) openDeepLink(link);
  dispatchOpenedFiles(paths);
}
