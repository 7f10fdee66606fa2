import { setDefaultCACertificates } from 'node:tls';
import { parentPort, workerData } from 'node:worker_threads';
import { Refusal } from '../core/refusal.ts';
import type { Fault, Order, Reply } from './imap-threads.ts';
import { openImap } from './imap.ts';
import { SignInRefused, type Mailbox } from './mailbox.ts';

// The other end of `imap-threads.ts`: the mailboxes, folders and files that are open here, each under its number.

type Thing = { [name: string]: (...input: never[]) => unknown };
const things = new Map<number, Thing>([[0, { connect, isThere: () => true }]]);
let last = 0;

function keep(make: (forget: () => void) => Thing) {
  const number = (last += 1);
  things.set(
    number,
    make(() => things.delete(number))
  );
  return number;
}

async function connect(...input: Parameters<typeof openImap>) {
  const mailbox = await openImap(...input);
  return keep((forget) => ({
    folders: () => mailbox.folders(),
    isOpen: () => mailbox.isOpen(),
    enter: (path: string) => enter(mailbox, path),
    close() {
      forget();
      mailbox.close();
    }
  }));
}

/** The folder stays open until it is left. */
const enter = (mailbox: Mailbox, path: string) =>
  new Promise((resolve, reject) => {
    const stay = mailbox.in(
      path,
      ({ validity, modseq, count, file, ...deeds }) =>
        new Promise<void>((leave) => {
          const folder = keep((forget) => ({
            ...deeds,
            file: async (uid: number, part: string) => keepFile(await file(uid, part)),
            leave() {
              forget();
              leave();
            }
          }));
          resolve({ folder, validity, modseq, count });
        })
    );
    stay.catch(reject);
  });

function keepFile(content: AsyncIterable<Uint8Array>) {
  const parts = content[Symbol.asyncIterator]();
  return keep((forget) => ({
    read: async () => (await parts.next()).value as Uint8Array | undefined,
    async end() {
      forget();
      await parts.return?.();
    }
  }));
}

function faultOf(error: unknown): Fault {
  if (error instanceof Refusal) {
    const { status, code, message, details } = error;
    return { refusal: { status, code, message, details } };
  }
  const { message, stack, code, tlsFailed } = error as Error & { code?: string; tlsFailed?: boolean };
  return { message, stack, code, tlsFailed, isSignIn: error instanceof SignInRefused };
}

// A thread trusts whom Node trusts, and knows nothing of what the service was told.
setDefaultCACertificates(workerData as string[]);

parentPort!.on('message', ({ id, thing, name, input }: Order) => {
  const answer = async (): Promise<Omit<Reply, 'id'>> => {
    try {
      const deed = things.get(thing)?.[name];
      if (!deed) throw new Error('This is closed already');
      return { value: await deed(...(input as never[])) };
    } catch (error) {
      return { fault: faultOf(error) };
    }
  };
  void answer().then((reply) => parentPort!.postMessage({ id, ...reply } satisfies Reply));
});
