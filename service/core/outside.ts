import { lookup, Resolver } from 'node:dns/promises';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import type { Service } from './service.ts';

/** All addresses that don't lead into the world: this machine, its network, and what is kept for other uses. */
const inside = new BlockList();
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
  '::/3',
  '4000::/2',
  '8000::/1',
  '2001::/32',
  '2002::/16'
]) {
  const [address = '', bits] = range.split('/');
  inside.addSubnet(address, Number(bits), address.includes(':') ? 'ipv6' : 'ipv4');
}
const isInside = (address: string) => inside.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');

/** Node's own look-up has two threads, so names whose servers are silent would hold up everybody else's. */
const resolver = new Resolver({ timeout: 2000, tries: 2 });

async function findAddresses(name: string) {
  const answers = await Promise.allSettled([resolver.resolve4(name), resolver.resolve6(name)]);
  const found = answers.flatMap((answer, place) =>
    answer.status === 'fulfilled' ? answer.value.map((address) => ({ address, family: place ? 6 : 4 })) : []
  );
  if (found.length > 0) return found;
  const isSilent = answers.some(
    (answer) => answer.status === 'rejected' && (answer.reason as NodeJS.ErrnoException).code === 'ETIMEOUT'
  );
  if (isSilent) throw new Error(`Nobody says where ${name} is`);
  // Names that only this machine knows.
  return lookup(name, { all: true });
}

export class AddressRefused extends Error {}

/** Hosts inside that may be called all the same, such as "intranet.firma.rs" or "127.0.0.1:4000". */
const innerHosts = () => (process.env.VELMORA_INNER_HOSTS ?? '').split(',').filter(Boolean);

function mayEnter({ port }: Service, url: URL) {
  const calledPort = Number(url.port || (url.protocol === 'https:' ? 443 : 80));
  return calledPort !== port && innerHosts().some((host) => host === url.host || host === url.hostname);
}

const bareHost = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

/** Whether an address can't be called whatever its name will mean later. */
export function refuseInner(service: Service, address: string) {
  const url = new URL(address);
  const host = bareHost(url);
  const isLocalName = host === 'localhost' || host.endsWith('.localhost');
  if ((isLocalName || (isIP(host) && isInside(host))) && !mayEnter(service, url))
    throw new AddressRefused(`${host} lies inside`);
}

type Sent = { headers: Record<string, string>; body: string; patience: number };
const enough = 16 * 1024;

/**
 * Sends to an address that a user has named. It never reaches this machine or its network, also not by a name that means
 * something else at the second look-up: what is looked up here is what is called. The status counts; of what follows it
 * only the beginning is read.
 */
export async function sendOutside(
  service: Service,
  address: string,
  { headers, body, patience }: Sent
): Promise<{ status: number; text: string }> {
  refuseInner(service, address);
  const url = new URL(address);
  const isFree = mayEnter(service, url);
  const look: LookupFunction = (name, options, done) => {
    findAddresses(name).then(
      (found) => {
        const wrong = isFree ? undefined : found.find((one) => isInside(one.address));
        const [first] = found;
        if (wrong || !first) done(new AddressRefused(`${name} lies inside`), '', 0);
        else if (options.all) done(null, found);
        else done(null, first.address, first.family);
      },
      (error: NodeJS.ErrnoException) => done(error, '', 0)
    );
  };
  const signal = AbortSignal.timeout(patience);
  let answer: IncomingMessage | undefined;
  try {
    answer = await new Promise<IncomingMessage>((resolve, reject) => {
      (url.protocol === 'https:' ? https : http)
        .request(
          url,
          {
            method: 'POST',
            // A kept connection would be used again without a look-up.
            agent: false,
            lookup: look,
            signal,
            headers: { ...headers, 'Content-Length': Buffer.byteLength(body) }
          },
          resolve
        )
        .on('error', reject)
        .end(body);
    });
    return { status: answer.statusCode ?? 0, text: await readBeginning(answer) };
  } finally {
    answer?.destroy();
  }
}

async function readBeginning(answer: IncomingMessage) {
  const parts: Buffer[] = [];
  let size = 0;
  try {
    for await (const part of answer as AsyncIterable<Buffer>) {
      parts.push(part);
      size += part.length;
      if (size >= enough) break;
    }
  } catch {
    // It has said what counts.
  }
  return Buffer.concat(parts).subarray(0, enough).toString('utf8');
}
