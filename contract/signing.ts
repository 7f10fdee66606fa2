import { Bytes, endpoint, signedIn } from './endpoint.ts';

/** Stamps the time on a signature: a query and its answer as RFC 3161 writes them. */
export const stampTime = endpoint('POST', '/tsa', {
  access: signedIn,
  body: Bytes,
  answer: Bytes,
  audit: false
});
