/* After an update an open page may ask for files that are gone: reload once, and never in a loop. */
(function () {
  var assetPrefix = '/_app/immutable/';
  var storageKey = 'velmora:asset-recovery-at';
  var recoveryWindow = 30000;
  var reloadDelay = 1200;
  var failedImport =
    /failed to fetch dynamically imported module|importing a module script failed|error loading dynamically imported module|expected a javascript(-or-wasm)? module script/i;
  var scheduled = false;

  function scheduleRecovery() {
    if (scheduled) return true;
    var last = 0;
    try {
      last = Number(sessionStorage.getItem(storageKey)) || 0;
    } catch {}
    if (Date.now() - last < recoveryWindow) return false;
    scheduled = true;
    try {
      sessionStorage.setItem(storageKey, String(Date.now()));
    } catch {}
    setTimeout(reloadIfServed, reloadDelay);
    return true;
  }

  /* Without its server the whole page would be gone, and with it what the user has typed. */
  function reloadIfServed() {
    fetch(location.href, { cache: 'no-store' }).then(
      function () {
        location.reload();
      },
      function () {
        scheduled = false;
        try {
          sessionStorage.removeItem(storageKey);
        } catch {}
      }
    );
  }

  /* Whoever asked for the file hears of the failure too: without a connection the page stays as it is. */
  addEventListener('vite:preloadError', scheduleRecovery);

  addEventListener('unhandledrejection', function (event) {
    var reason = String((event.reason && event.reason.message) || event.reason);
    if (reason.includes(assetPrefix) && failedImport.test(reason) && scheduleRecovery())
      event.preventDefault();
  });

  addEventListener(
    'error',
    function (event) {
      var element = event.target;
      var address =
        element instanceof HTMLScriptElement
          ? element.src
          : element instanceof HTMLLinkElement
            ? element.href
            : '';
      if (address && new URL(address, location.href).pathname.startsWith(assetPrefix)) scheduleRecovery();
    },
    true
  );
})();
