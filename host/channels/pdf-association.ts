import { shell } from '../electron.ts';
import { runBounded } from '../programs/run-bounded.ts';
import { serveCall } from '../serve.ts';

const userChoice = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\.pdf\\UserChoice';

const settingsPages: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'ms-settings:defaultapps?registeredAppMakerName=Kalmeri&registeredAppName=Velmora',
  darwin: 'x-apple.systempreferences:com.apple.preference.general'
};

export const checkPdfAssociation = serveCall('pdf-association-check', async () => {
  if (process.platform !== 'win32') return { isDefault: false };
  const choice = await runBounded('reg.exe', ['query', userChoice, '/v', 'ProgId']);
  return { isDefault: /\bvelmora/i.test(choice) };
});

export const setPdfAssociation = serveCall('pdf-association-set', async () => {
  const page = settingsPages[process.platform];
  if (!page) return { success: false, error: 'Unsupported platform' };
  try {
    await shell.openExternal(page);
    return { success: true };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
});
