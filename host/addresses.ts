/** Where the page lives: an origin of its own, so that the service is another one. */
export const pageOrigin = 'app://velmora';
export const updateWindowAddress = 'app://updater/index.html';

/** Where the service answers, without a trailing slash. VELMORA_API_URL is the one known at build time. */
export const serviceAddress = (
  process.env.VELMORA_API ||
  process.env.VELMORA_API_URL ||
  'http://127.0.0.1:4810/v1'
).replace(/\/+$/, '');

/** The service passes time-stamp requests on for signed-in users; an empty setting means that this one doesn't. */
export const timestampRelayAddress = process.env.VELMORA_TIMESTAMP_RELAY ?? `${serviceAddress}/tsa`;
