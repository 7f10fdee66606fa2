/** Chromium's own shortcuts that an application's window doesn't have; what the page does with the keys comes first. */
export function withholdBrowserShortcuts() {
  const withhold = (event: KeyboardEvent) => {
    const isCommand = (event.ctrlKey || event.metaKey) && /^[nprstw]$/i.test(event.key);
    if (isCommand || event.key === 'F5') event.preventDefault();
  };
  // The page leaves keys alone that are prevented already, so this is put behind its listeners at each press.
  const comeLast = () => {
    removeEventListener('keydown', withhold);
    addEventListener('keydown', withhold);
  };
  addEventListener('keydown', comeLast, { capture: true });
}
