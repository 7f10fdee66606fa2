import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Language } from '#contract/shapes.ts';

type Setting = [path: string, name: string, value: boolean | number | string];

/**
 * Documents come from strangers. Without these settings the program would put local files and web pages that a
 * document names into the result, and run its macros.
 */
const settings: Setting[] = [
  ['/org.openoffice.Office.Common/Security/Scripting', 'BlockUntrustedRefererLinks', true],
  ['/org.openoffice.Office.Common/Security/Scripting', 'DisableMacrosExecution', true],
  ['/org.openoffice.Office.Common/Security/Scripting', 'DisableActiveContent', true],
  ['/org.openoffice.Office.Common/Security/Scripting', 'MacroSecurityLevel', 3],
  // Linked sections, sheets and pictures keep what they showed when the document was saved.
  ['/org.openoffice.Office.Writer/Content/Update', 'Link', 0],
  ['/org.openoffice.Office.Calc/Content/Update', 'Link', 2],
  // Where the system can't take the network away, all requests go to a door that nobody opens.
  ['/org.openoffice.Inet/Settings', 'ooInetProxyType', 2],
  ['/org.openoffice.Inet/Settings', 'ooInetHTTPProxyName', '127.0.0.1'],
  ['/org.openoffice.Inet/Settings', 'ooInetHTTPProxyPort', 9],
  ['/org.openoffice.Inet/Settings', 'ooInetHTTPSProxyName', '127.0.0.1'],
  ['/org.openoffice.Inet/Settings', 'ooInetHTTPSProxyPort', 9],
  ['/org.openoffice.Inet/Settings', 'ooInetNoProxy', '']
];

const locales: Record<Language, string> = { sr: 'sr-Latn-RS', en: 'en-GB', de: 'de-DE', sl: 'sl-SI' };

/** The language decides how figures and days are written, and on which paper, where the document leaves that open. */
export async function writeOfficeProfile(folder: string, language: Language) {
  const locale: Setting = ['/org.openoffice.Setup/L10N', 'ooSetupSystemLocale', locales[language]];
  const items = [locale, ...settings].map(
    ([path, name, value]) =>
      `<item oor:path="${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`
  );
  await mkdir(join(folder, 'user'), { recursive: true });
  await writeFile(
    join(folder, 'user/registrymodifications.xcu'),
    `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema">
${items.join('\n')}
</oor:items>`
  );
}
