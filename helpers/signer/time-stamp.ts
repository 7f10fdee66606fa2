import { createHash, randomBytes } from 'node:crypto';
import * as asn1 from 'asn1js';
import * as pki from 'pkijs';
import type { TimestampRelay } from '#contract/signer.ts';
import { objectIds } from '#documents/signatures/object-ids.ts';
import { readTimestampInfo } from '#documents/signatures/timestamp-info.ts';
import { SigningFailure } from './signing-failure.ts';

/** How long the authority may take for one time-stamp. */
const patience = 20_000;

/** Asks the authority behind the relay to confirm that `data` exists now. The answer is the token as it goes into a signature. */
export async function requestTimestamp(data: Uint8Array, relay: TimestampRelay): Promise<Uint8Array> {
  if (!relay?.length) {
    throw failure('TSA_RELAY_SESSION_UNAVAILABLE', 'No signed-in session can carry the time-stamp relay');
  }
  const query = new pki.TimeStampReq({
    version: 1,
    messageImprint: new pki.MessageImprint({
      hashAlgorithm: new pki.AlgorithmIdentifier({
        algorithmId: objectIds.sha256,
        algorithmParams: new asn1.Null()
      }),
      hashedMessage: new asn1.OctetString({ valueHex: sha256(data) })
    }),
    certReq: true,
    // A leading 1 keeps the number positive.
    nonce: new asn1.Integer({ valueHex: new Uint8Array([1, ...randomBytes(8)]) })
  });
  return readToken(await ask(new Uint8Array(query.toSchema().toBER()), relay), query);
}

async function ask(query: Uint8Array<ArrayBuffer>, [address, accessToken]: [string, string, string]) {
  let response: Response;
  let answer: ArrayBuffer;
  try {
    response = await fetch(address, {
      method: 'POST',
      headers: {
        'content-type': 'application/timestamp-query',
        authorization: `Bearer ${accessToken}`
      },
      body: query,
      // A redirect could carry the session to somebody else.
      redirect: 'error',
      signal: AbortSignal.timeout(patience)
    });
    answer = await response.arrayBuffer();
  } catch (error) {
    throw failure('TSA_UNREACHABLE', 'The time-stamp authority could not be reached', error);
  }

  if (response.status === 401 || response.status === 403) {
    throw failure('TSA_RELAY_SESSION_UNAVAILABLE', 'The time-stamp relay refused the session');
  }
  if (response.status >= 500) {
    throw failure('TSA_UNREACHABLE', `The time-stamp relay answered with status ${response.status}`);
  }
  return answer;
}

function readToken(answer: ArrayBuffer, query: pki.TimeStampReq) {
  try {
    const { status, timeStampToken } = pki.TimeStampResp.fromBER(answer);
    if (status.status > pki.PKIStatus.grantedWithMods || !timeStampToken) throw new Error('refused');

    const info = readTimestampInfo(new pki.SignedData({ schema: timeStampToken.content }));
    const isOurs =
      info.messageImprint.hashedMessage.isEqual(query.messageImprint.hashedMessage) &&
      info.nonce?.isEqual(query.nonce);
    if (!isOurs) throw new Error('belongs to another request');
    return new Uint8Array(timeStampToken.toSchema().toBER());
  } catch (error) {
    throw failure('TSA_INVALID_RESPONSE', 'The time-stamp authority gave no usable answer', error);
  }
}

const sha256 = (data: Uint8Array) => new Uint8Array(createHash('sha256').update(data).digest());

const failure = (code: SigningFailure['code'], message: string, cause?: unknown) =>
  new SigningFailure(code, 'timestamp', message, cause);
