const loading = new Map<string, Promise<void>>();

/** Loads an outside script once. One that failed leaves nothing behind, so that the next call tries again. */
export function loadScriptOnce(address: string) {
  let script = loading.get(address);
  if (!script) {
    script = addScript(address);
    loading.set(address, script);
    script.catch(() => loading.delete(address));
  }
  return script;
}

/** Such a script can do what the page can until the page is loaded anew. */
export const hasOutsideScripts = () => loading.size > 0;

function addScript(address: string) {
  return new Promise<void>((resolve, reject) => {
    const element = document.createElement('script');
    element.src = address;
    element.async = true;
    element.defer = true;
    element.onload = () => {
      element.dataset.loaded = 'true';
      resolve();
    };
    element.onerror = () => {
      element.remove();
      reject(new Error(`Failed to load ${address}`));
    };
    document.head.append(element);
  });
}
