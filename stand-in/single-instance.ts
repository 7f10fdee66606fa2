import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { userDataFolder } from './folders.ts';

/** Whoever listens here is the first instance; the others tell it what they were given. */
const meetingPoint =
  process.platform === 'win32'
    ? `\\\\.\\pipe\\${userDataFolder.replaceAll('\\', '-')}`
    : join(userDataFolder, 'instance.sock');

type Listener = (message: string) => void;
const listener = Promise.withResolvers<Listener>();

const firstInstance = await findFirstInstance();

/** Must be known before the host asks, because its question waits for nothing. */
export const isFirstInstance = firstInstance === undefined;

export function hearOtherInstances(hear: Listener): void {
  listener.resolve(hear);
}

/** Ends when the first instance has read the message. */
export async function tellFirstInstance(message: string): Promise<void> {
  firstInstance!.end(message);
  await once(firstInstance!.resume(), 'close');
}

/** Answers the way to the first instance, or nothing when this one is it. */
async function findFirstInstance(): Promise<Socket | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    text(socket)
      .then(async (message) => (await listener.promise)(message))
      // An instance that was ended in the middle of its message said nothing.
      .catch(() => {})
      .finally(() => socket.end());
  });
  try {
    await once(server.listen(meetingPoint), 'listening');
    server.unref();
    return undefined;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    const socket = connect({ path: meetingPoint, allowHalfOpen: true });
    try {
      await once(socket, 'connect');
      return socket;
    } catch {
      // Left over by an instance that was killed.
      await rm(meetingPoint, { force: true });
      return findFirstInstance();
    }
  }
}
