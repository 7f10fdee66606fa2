/**
 * UTF-8 that decodes without a fault is UTF-8, whatever the file says. XML names its encoding; other older files of the
 * region come in a Windows code page.
 */
export function decodeText(bytes: Uint8Array): string {
  const marked = { '255,254': 'utf-16le', '254,255': 'utf-16be' }[bytes.subarray(0, 2).join()];
  if (marked) return new TextDecoder(marked).decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const decoder =
      declaredDecoder(bytes) ?? new TextDecoder(isCyrillic(bytes) ? 'windows-1251' : 'windows-1250');
    return decoder.decode(bytes);
  }
}

function declaredDecoder(bytes: Uint8Array) {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 200));
  const [, encoding] = /^\s*<\?xml[^>]*\sencoding=["']([\w.:-]+)["']/.exec(head) ?? [];
  // Faulty UTF-8 is another encoding.
  if (!encoding || /^utf/i.test(encoding)) return;
  try {
    return new TextDecoder(encoding);
  } catch {
    // There is no such encoding.
  }
}

/** Latin words have a letter with an accent here and there, Cyrillic ones nothing else. */
function isCyrillic(bytes: Uint8Array) {
  const text = new TextDecoder('latin1').decode(bytes.subarray(0, 100_000));
  const accents = text.match(/[\x80-\xff]/g)?.length ?? 0;
  const inRows = text.match(/[\x80-\xff]{3,}/g)?.join('').length ?? 0;
  return inRows > accents / 2;
}
