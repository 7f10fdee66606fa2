import type { Server } from 'node:http';
import type { Socket } from 'node:net';
import type { Line } from './places.ts';

/** So many pieces may come in one round of the event loop: an office never sends more. */
const mostInRound = 120;
/** So many of those that wait are read from in one round. */
const atOnce = 4;
let inRound = 0;

/** The open ones, by who has called there last; until somebody has, by their address. */
const open = new Map<Socket, string>();
const waiting = new Map<string, Set<Socket>>();
/** Those whose turn it is, while others wait. */
let reading: Socket[] | undefined;

export function watchConnections(server: Server) {
  server.on('connection', (socket: Socket) => {
    open.set(socket, socket.remoteAddress ?? '');
    socket.once('close', () => open.delete(socket));
  });
}

/**
 * Called for what has just come. Where thousands send at once, all of it would be read before anybody gets an answer: once
 * it is too much for one round the others wait, and callers take turns.
 */
export function readInTurns(socket: Socket, { line }: Line) {
  if (open.has(socket)) open.set(socket, line);
  if (inRound === 0) setImmediate(() => (inRound = 0));
  inRound += 1;
  if (inRound <= mostInRound) return;
  for (const [other, name] of open) {
    if (other.isPaused() || reading?.includes(other)) continue;
    other.pause();
    waiting.set(name, (waiting.get(name) ?? new Set()).add(other));
  }
  if (!reading) readOn();
}

function readOn() {
  reading = waiting.size > 0 ? [] : undefined;
  // A line stands at the end again once it had its turn, and comes once more while there is time.
  for (const [name, sockets] of waiting) {
    if (reading!.length === atOnce) break;
    const socket = sockets.values().next().value!;
    sockets.delete(socket);
    waiting.delete(name);
    if (sockets.size > 0) waiting.set(name, sockets);
    reading!.push(socket);
    socket.resume();
  }
  if (reading) setImmediate(readOn);
}
