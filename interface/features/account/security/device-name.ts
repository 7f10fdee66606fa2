const browsers: [string, RegExp][] = [
  ['Velmora', /Velmora|Electron/],
  ['Edge', /Edg(e|A|iOS)?\//],
  ['Opera', /OPR\//],
  ['Samsung Internet', /SamsungBrowser\//],
  ['Firefox', /Firefox|FxiOS/],
  ['Chrome', /Chrom(e|ium)|CriOS/],
  ['Safari', /Safari/]
];
const systems: [string, RegExp][] = [
  ['Windows', /Windows/],
  ['Android', /Android/],
  ['iPhone', /iPhone/],
  ['iPad', /iPad/],
  ['macOS', /Mac OS X|Macintosh/],
  ['ChromeOS', /CrOS/],
  ['Linux', /Linux/]
];

/** "Chrome, Windows": what the user calls his device, from what a browser says of itself. */
export function deviceName(userAgent: string) {
  // Most browsers also name those that they want to be taken for, so the order decides.
  const find = (names: [string, RegExp][]) => names.find(([, sign]) => sign.test(userAgent))?.[0];
  return [find(browsers), find(systems)].filter(Boolean).join(', ') || userAgent || '–';
}
