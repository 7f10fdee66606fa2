/** Prints through the browser's own PDF view; it can't tell whether the user went through with it. */
export function printInBrowser(pdf: Blob): Promise<{ ok: true }> {
  const address = URL.createObjectURL(pdf);
  const frame = document.createElement('iframe');
  // A frame without size isn't drawn, and then nothing is printed.
  frame.style.cssText = 'position:fixed;right:100%;width:1px;height:1px;border:0';
  frame.src = address;

  return new Promise((resolve, reject) => {
    frame.addEventListener('load', () => {
      try {
        const view = frame.contentWindow!;
        // The PDF must live as long as the dialog is open: until the user is back in the page.
        const remove = () => {
          frame.remove();
          URL.revokeObjectURL(address);
        };
        setTimeout(() => window.addEventListener('focus', remove, { once: true }), 1000);
        view.focus();
        view.print();
        resolve({ ok: true });
      } catch (error) {
        frame.remove();
        URL.revokeObjectURL(address);
        reject(error);
      }
    });
    document.body.append(frame);
  });
}
