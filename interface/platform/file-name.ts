const longestFileName = 255;

/** Names come from invoice numbers and users' titles; what remains is allowed by every file system and by the host. */
export function cleanFileName(name: string | undefined): string {
  const allowed = (name ?? '')
    // eslint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f/\\<>:"|?*]+/g, '-')
    .replace(/[. ]+$/, '')
    .trimStart();
  return shorten(allowed) || 'download';
}

/** File systems count bytes, and letters like č take two; the extension stays, since it decides what opens the file. */
function shorten(name: string): string {
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && name.length - dot <= 10 ? name.slice(dot) : '';
  let stem = [...name.slice(0, name.length - extension.length)];
  while (new TextEncoder().encode(stem.join('') + extension).length > longestFileName)
    stem = stem.slice(0, -1);
  return stem.join('') + extension;
}
