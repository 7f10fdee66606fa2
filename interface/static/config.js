/* Where this deployment's service answers. A host or a deployment may set the record before or replace this file. */
(function () {
  if (window.__VELMORA_CONFIG__) return;
  var host = location.hostname.toLowerCase();
  var local = host === 'localhost' || host === '127.0.0.1';
  window.__VELMORA_CONFIG__ = local
    ? { apiBase: '/v1', wsBase: '/v1', mcpUrl: location.origin + '/v1/mcp' }
    : {};
})();
