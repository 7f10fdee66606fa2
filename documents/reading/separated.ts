import papaparse from 'papaparse';

/** The lines of a CSV file by their cells. The separator is found by itself, and "0012" stays as it is. */
export function readSeparated(text: string, separator = '') {
  const whole = text.trimEnd();
  const { data, errors, meta } = papaparse.parse<string[]>(whole, { delimiter: separator });
  if (errors.every(({ type }) => type !== 'Quotes')) return data;
  // Some programs write '"Jelena" d.o.o.' as it is. Taken for a quoted cell, it would hold the lines that follow as well.
  const end = `\\u${meta.delimiter.charCodeAt(0).toString(16).padStart(4, '0')}`;
  const cell = new RegExp(`(?:"((?:[^"]|"")*)"|([^${end}]*))${end}`, 'g');
  return whole
    .split(/\r\n|\n|\r/)
    .map((line) =>
      [...`${line}${meta.delimiter}`.matchAll(cell)].map(
        ([, quoted, plain = '']) => quoted?.replaceAll('""', '"') ?? plain
      )
    );
}
