/** A document of an export: what it is called, its day, and the PDF beside the list. */
export type ExportRecord = { name: string; date: string; file: string };

const isDay = (text: string) =>
  /^\d{4}-\d\d-\d\d$/.test(text) && new Date(`${text}T00:00:00Z`).toJSON()?.startsWith(text);

/** The records of a list, and what those are called that lack something. Nothing for what is no list. */
export function readExport(data: unknown) {
  if (!Array.isArray(data)) return undefined;
  const records: ExportRecord[] = [];
  const unfit: string[] = [];
  for (const [place, entry] of data.entries()) {
    const members = Object.entries((entry ?? {}) as object).map(([key, value]) => [
      key,
      typeof value === 'string' ? value.trim() : ''
    ]);
    const { name = '', date = '' } = Object.fromEntries(members) as Record<string, string>;
    // Whatever its key: no other text ends so.
    const file = members.find(([key, value]) => key !== 'name' && /\.pdf$/i.test(value!))?.[1] ?? '';
    if (name && file && isDay(date)) records.push({ name, date, file });
    else unfit.push(name || file || `${place + 1}.`);
  }
  return { records, unfit };
}
