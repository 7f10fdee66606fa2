/** Where the page lives: an origin of its own, so that the service is another one. */
export const pageOrigin = 'app://velmora';
export const updateWindowAddress = 'app://updater/index.html';

/** Where the service answers, without a trailing slash. */
export const serviceAddress = (process.env.VELMORA_API || 'http://127.0.0.1:4810/v1').replace(/\/+$/, '');

/** The service passes time-stamp requests on for signed-in users; an empty setting means that this one doesn't. */
export const timestampRelayAddress = process.env.VELMORA_TIMESTAMP_RELAY ?? `${serviceAddress}/tsa`;
