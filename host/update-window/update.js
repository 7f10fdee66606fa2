const languages = {
  sr: {
    available: 'Preuzima se nova verzija',
    downloaded: 'Nova verzija je spremna',
    current: 'Koristite najnoviju verziju',
    failed: 'Ažuriranje nije uspelo',
    quit: 'Zatvori aplikaciju',
    start: 'Nastavi sa radom',
    restart: 'Instaliraj odmah'
  },
  en: {
    available: 'Downloading a new version',
    downloaded: 'A new version is ready',
    current: 'You are using the latest version',
    failed: 'The update failed',
    quit: 'Quit',
    start: 'Keep working',
    restart: 'Install now'
  },
  de: {
    available: 'Neue Version wird geladen',
    downloaded: 'Eine neue Version ist bereit',
    current: 'Sie verwenden die neueste Version',
    failed: 'Das Update ist fehlgeschlagen',
    quit: 'Beenden',
    start: 'Weiterarbeiten',
    restart: 'Jetzt installieren'
  },
  sl: {
    available: 'Prenašanje nove različice',
    downloaded: 'Nova različica je pripravljena',
    current: 'Uporabljate najnovejšo različico',
    failed: 'Posodobitev ni uspela',
    quit: 'Zapri aplikacijo',
    start: 'Nadaljuj z delom',
    restart: 'Namesti zdaj'
  }
};
const texts = languages[navigator.language.slice(0, 2)] ?? languages.sr;
const element = (id) => document.getElementById(id);

function show(title, detail, { isDownloading = false, canInstall = false } = {}) {
  element('title').textContent = title;
  element('detail').textContent = detail;
  element('progress').hidden = !isDownloading;
  element('restart').hidden = !canInstall;
}

for (const name of ['quit', 'start', 'restart']) {
  element(name).textContent = texts[name];
  element(name).addEventListener('click', () => velmoraUpdater[`${name}App`]());
}

velmoraUpdater.onUpdateAvailable(({ version }) => show(texts.available, version, { isDownloading: true }));
velmoraUpdater.onDownloadProgress(({ percent }) => (element('progress').value = percent));
velmoraUpdater.onUpdateDownloaded(({ version }) => show(texts.downloaded, version, { canInstall: true }));
velmoraUpdater.onUpdateNotAvailable(({ version }) => show(texts.current, version));
velmoraUpdater.onError(({ message }) => show(texts.failed, message));
