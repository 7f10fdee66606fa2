/** Chromium's own shortcuts that an application's window doesn't have; what the page does with the keys comes first. */
export function withholdBrowserShortcuts() {
  addEventListener('keydown', (event) => {
    const isCommand = (event.ctrlKey || event.metaKey) && /^[nprstw]$/i.test(event.key);
    if (isCommand || event.key === 'F5') event.preventDefault();
  });
}
