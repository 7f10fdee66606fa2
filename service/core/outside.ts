import { lookup, Resolver } from 'node:dns/promises';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import type { Service } from './service.ts';

/** All addresses that don't lead into the world: this machine, its network, and what is kept for other uses. */
// For Node any IPv4 address lies in "::/3", so each kind has a list of its own.
const inside = { ipv4: new BlockList(), ipv6: new BlockList() };
const kindOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4');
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
  inside[kindOf(address)].addSubnet(address, Number(bits), kindOf(address));
}
/** Whether an address doesn't lead into the world. */
export const isInside = (address: string) => inside[kindOf(address)].check(address, kindOf(address));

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

type Home = Pick<Service, 'port'>;

function mayEnter({ port }: Home, url: URL) {
  const calledPort = Number(url.port || (url.protocol === 'https:' ? 443 : 80));
  return calledPort !== port && innerHosts().some((host) => host === url.host || host === url.hostname);
}

const bareHost = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

/** Whether an address can't be called whatever its name will mean later. */
export function refuseInner(service: Home, address: string) {
  const url = new URL(address);
  const host = bareHost(url);
  const isLocalName = host === 'localhost' || host.endsWith('.localhost');
  if ((isLocalName || (isIP(host) && isInside(host))) && !mayEnter(service, url))
    throw new AddressRefused(`${host} lies inside`);
}

/**
 * How a connection to an address that a user has named asks where that is. It never reaches this machine or its network,
 * also not by a name that means something else at the second look-up: what is looked up here is what is called.
 */
export function lookUpOutside(service: Home, address: string): LookupFunction {
  refuseInner(service, address);
  const isFree = mayEnter(service, new URL(address));
  return (name, options, done) => {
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
}

type Question = { headers: Record<string, string>; body?: string; signal: AbortSignal };

function ask(service: Service, address: string, { headers, body, signal }: Question) {
  const url = new URL(address);
  const options = {
    method: body === undefined ? 'GET' : 'POST',
    // A kept connection would be used again without a look-up.
    agent: false,
    lookup: lookUpOutside(service, address),
    signal,
    headers: { ...headers, ...(body !== undefined && { 'Content-Length': Buffer.byteLength(body) }) }
  };
  return new Promise<IncomingMessage>((resolve, reject) => {
    (url.protocol === 'https:' ? https : http).request(url, options, resolve).on('error', reject).end(body);
  });
}

type Sent = { headers: Record<string, string>; body: string; patience: number };
const enough = 16 * 1024;

/** Sends to an address that a user has named. The status counts; of what follows it only the beginning is read. */
export async function sendOutside(
  service: Service,
  address: string,
  { patience, ...question }: Sent
): Promise<{ status: number; text: string }> {
  const answer = await ask(service, address, { ...question, signal: AbortSignal.timeout(patience) });
  try {
    return { status: answer.statusCode ?? 0, text: (await readBeginning(answer, enough)).toString('utf8') };
  } finally {
    answer.destroy();
  }
}

const mostWays = 5;

/**
 * What lies at an address that a stranger has named, wherever that leads; nothing where there is more than `most` bytes, or
 * no answer that can be used.
 */
export async function readOutside(
  service: Service,
  address: string,
  { most, patience, headers }: { most: number; patience: number; headers: Record<string, string> }
): Promise<{ type: string; content: Buffer } | undefined> {
  const signal = AbortSignal.timeout(patience);
  let next = address;
  for (let way = 0; way < mostWays; way += 1) {
    const answer = await ask(service, next, { headers, signal });
    try {
      const { statusCode = 0, headers: answered } = answer;
      if (statusCode >= 300 && statusCode < 400 && answered.location) {
        const url = new URL(answered.location, next);
        if (!/^https?:$/.test(url.protocol)) return;
        next = url.href;
        continue;
      }
      if (statusCode !== 200) return;
      const content = await readBeginning(answer, most + 1);
      return answer.complete && content.length <= most
        ? { type: answered['content-type'] ?? '', content }
        : undefined;
    } finally {
      answer.destroy();
    }
  }
}

async function readBeginning(answer: IncomingMessage, most: number) {
  const parts: Buffer[] = [];
  let size = 0;
  try {
    for await (const part of answer as AsyncIterable<Buffer>) {
      parts.push(part);
      size += part.length;
      if (size >= most) break;
    }
  } catch {
    // It has said what counts.
  }
  return Buffer.concat(parts).subarray(0, most);
}
