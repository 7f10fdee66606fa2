/** In characters of all its long texts together, far beyond what a record usually holds. */
const most = 8000;

/**
 * Columns with long texts, as a list selects them: each with what stands for it where they are too long. `is_cut` says so,
 * and the record comes whole when it is opened. Their length is known without reading them.
 */
export function cutLong(texts: Record<string, string>) {
  const names = Object.keys(texts);
  const isLong = `${names.map((name) => `coalesce(octet_length(${name}), 0)`).join(' + ')} > ${most}`;
  const columns = names.map((name) => `CASE WHEN ${isLong} THEN ${texts[name]} ELSE ${name} END AS ${name}`);
  return [`${isLong} AS is_cut`, ...columns].join(', ');
}
