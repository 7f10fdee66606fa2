import { dialog, type BrowserWindow } from './electron.ts';
import { inSystemLanguage } from './language.ts';

const words: { [language: string]: { message: string; detail: string; discard: string; stay: string } } = {
  sr: {
    message: 'Izmene nisu sačuvane',
    detail: 'Ako nastavite, izgubiće se.',
    discard: 'Odbaci izmene',
    stay: 'Odustani'
  },
  de: {
    message: 'Ihre Änderungen sind nicht gespeichert',
    detail: 'Sie gehen verloren, wenn Sie fortfahren.',
    discard: 'Änderungen verwerfen',
    stay: 'Abbrechen'
  },
  sl: {
    message: 'Spremembe niso shranjene',
    detail: 'Če nadaljujete, bodo izgubljene.',
    discard: 'Zavrzi spremembe',
    stay: 'Prekliči'
  }
};
const english = {
  message: 'Your changes are not saved',
  detail: 'They will be lost if you continue.',
  discard: 'Discard changes',
  stay: 'Cancel'
};

/** A browser asks by itself; Electron would leave the window open without a word. */
export function askBeforeWorkIsLost(window: BrowserWindow): void {
  window.webContents.on('will-prevent-unload', (event) => {
    const { message, detail, discard, stay } = inSystemLanguage(words, english);
    const buttons = [discard, stay];
    const chosen = dialog.showMessageBoxSync(window, {
      type: 'question',
      message,
      detail,
      buttons,
      defaultId: 1,
      cancelId: 1
    });
    if (buttons[chosen] === discard) event.preventDefault();
  });
}
