export async function copyText(text: string) {
  // Missing where the page came over a connection that isn't secure.
  const clipboard = navigator.clipboard as Clipboard | undefined;
  if (!clipboard) throw new Error('Clipboard access is unavailable');
  await clipboard.writeText(text);
}
