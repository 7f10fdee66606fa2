import type { Socket } from 'node:net';
import { Readable } from 'node:stream';
import type { FastifyRequest } from 'fastify';
import { lineOf } from './callers.ts';
import { readInTurns } from './connections.ts';
import type { Line } from './places.ts';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';
import { myTurn } from './turns.ts';

/** Enough for thousands of usual bodies, or twenty of the largest. */
const room = 200 * 1024 ** 2;
/** Each piece that arrives takes so much more, however small it is. */
const bytesOfPiece = 300;
/** A slow upload takes its time, but something of it always arrives. */
const longestPause = 30_000;

const waiting = new Set<Arrival>();
let filled = 0;

/**
 * What has come of a request and waits in memory for the rest of it, or for its sender's turn. Only what has arrived takes
 * room, and nobody waits for it: where there is none left, whoever holds most of it gives way.
 */
export class Arrival {
  readonly line: Line;
  readonly since = performance.now();
  /** Called when nothing more of it comes, and when it must give way. */
  readonly end: (why: Refusal) => void;
  readonly #pause: NodeJS.Timeout;
  readonly #socket: Socket;
  size = 0;

  constructor(service: Service, request: FastifyRequest, end: (why: Refusal) => void) {
    const { raw } = request;
    this.#socket = raw.socket;
    this.line = lineOf(service, request);
    this.end = end;
    this.#pause = setTimeout(() => {
      // Then its sender waits for us.
      if (raw.isPaused() || raw.socket.isPaused()) this.#pause.refresh();
      else end(new Refusal(408, 'REQUEST_STOPPED', 'The rest of this request has not come', closing));
    }, longestPause);
    raw.once('end', () => clearTimeout(this.#pause));
    waiting.add(this);
  }

  /** A piece that stays in memory. */
  add({ length }: Uint8Array) {
    this.goesOn();
    this.keep(this.size + length + bytesOfPiece);
    if (filled > room) makeRoom();
  }

  goesOn() {
    this.#pause.refresh();
    readInTurns(this.#socket, this.line);
  }

  /** So much of it is in memory by now. */
  keep(size: number) {
    if (!waiting.has(this)) return;
    filled += size - this.size;
    this.size = size;
  }

  leave() {
    clearTimeout(this.#pause);
    this.keep(0);
    waiting.delete(this);
  }
}
const closing = { headers: { Connection: 'close' } };

/**
 * What a request brings, once all of it is there and its sender's turn has come. Until then it stays as it was sent: read,
 * it can take twenty times the memory.
 */
export class Body extends Readable {
  readonly #service: Service;
  readonly #request: FastifyRequest;
  #arrival?: Arrival;
  #pieces: Buffer[] = [];
  #length = 0;
  #isThere = false;

  constructor(service: Service, request: FastifyRequest) {
    super();
    this.#service = service;
    this.#request = request;
  }

  /** Called once somebody wants it, which a parser does, and nobody for a form: that goes to the disk. */
  override _read() {
    if (this.#arrival) return;
    const { raw } = this.#request;
    const arrival = new Arrival(this.#service, this.#request, (why) => this.destroy(why));
    this.#arrival = arrival;
    raw.on('data', (piece: Buffer) => this.#take(piece, arrival));
    raw.once('end', () => this.#handOver(arrival));
    raw.once('error', (error) => this.destroy(error));
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void) {
    this.#isThere = true;
    this.#leave();
    done(error);
  }

  #take(piece: Buffer, arrival: Arrival) {
    if (this.#isThere) return;
    this.#pieces.push(piece);
    this.#length += piece.length;
    // The server refuses it by what it has got.
    if (this.#length > this.#request.routeOptions.bodyLimit!) void this.#handOver(arrival);
    else arrival.add(piece);
  }

  async #handOver({ line }: Arrival) {
    if (this.#isThere) return;
    this.#isThere = true;
    await myTurn(line);
    const whole = Buffer.concat(this.#pieces);
    this.#leave();
    this.push(whole);
    this.push(null);
  }

  #leave() {
    this.#arrival?.leave();
    this.#pieces = [];
  }
}

function whoHoldsMost(arrivals: Arrival[], nameOf: (line: Line) => string) {
  const held = new Map<string, number>();
  for (const { line, size } of arrivals) held.set(nameOf(line), (held.get(nameOf(line)) ?? 0) + size);
  return [...held].reduce((most, other) => (other[1] > most[1] ? other : most))[0];
}

function makeRoom() {
  const holder = whoHoldsMost([...waiting], (line) => line.holder);
  const ofHolder = [...waiting].filter(({ line }) => line.holder === holder);
  const name = whoHoldsMost(ofHolder, ({ line }) => line);
  const now = performance.now();
  // Many share an address: what never ends has been there for long, and whoever has just come goes soon.
  const weightOf = ({ size, since }: Arrival) => size * (now - since);
  const ofLine = ofHolder.filter(({ line }) => line.line === name);
  for (const arrival of ofLine.sort((one, other) => weightOf(other) - weightOf(one))) {
    // Some more than is needed, so that not each piece of a flood looks through all that wait.
    if (filled < room * 0.9) return;
    arrival.leave();
    arrival.end(
      new Refusal(503, 'TOO_MUCH_AT_ONCE', 'You send too much at once', { headers: { 'Retry-After': '10' } })
    );
  }
}
