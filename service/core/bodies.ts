import { Readable } from 'node:stream';
import type { FastifyRequest } from 'fastify';
import { lineOf } from './callers.ts';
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

const waiting = new Set<Body>();
let filled = 0;

/**
 * What a request brings, once all of it is there and its sender's turn has come. Until then it stays as it was sent: read,
 * it can take twenty times the memory. Only what has arrived takes room, and nobody waits for it: where there is none
 * left, whoever holds most of it gives way.
 */
export class Body extends Readable {
  readonly #service: Service;
  readonly #request: FastifyRequest;
  #pieces: Buffer[] = [];
  #length = 0;
  /** Runs while more of it is awaited. */
  #pause?: NodeJS.Timeout;
  line: Line = { line: '', holder: '' };
  size = 0;
  since = 0;

  constructor(service: Service, request: FastifyRequest) {
    super();
    this.#service = service;
    this.#request = request;
  }

  /** Called once somebody wants it, which a parser does, and nobody for a form: that goes to the disk. */
  override _read() {
    if (this.since > 0) return;
    const { raw } = this.#request;
    this.since = performance.now();
    this.line = lineOf(this.#service, this.#request);
    this.#pause = setTimeout(
      () => this.destroy(new Refusal(408, 'REQUEST_STOPPED', 'The rest of this request has not come')),
      longestPause
    );
    waiting.add(this);
    raw.on('data', (piece: Buffer) => this.#take(piece));
    raw.once('end', () => this.#handOver());
    raw.once('error', (error) => this.destroy(error));
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void) {
    this.#leave();
    done(error);
  }

  #take(piece: Buffer) {
    if (!this.#pause) return;
    this.#pause.refresh();
    this.#pieces.push(piece);
    this.#length += piece.length;
    this.size += piece.length + bytesOfPiece;
    filled += piece.length + bytesOfPiece;
    // The server refuses it by what it has got.
    if (this.#length > this.#request.routeOptions.bodyLimit!) this.#handOver();
    else if (filled > room) makeRoom();
  }

  async #handOver() {
    if (!this.#pause) return;
    this.#awaitNoMore();
    await myTurn(this.line);
    const whole = Buffer.concat(this.#pieces);
    this.#leave();
    this.push(whole);
    this.push(null);
  }

  #awaitNoMore() {
    clearTimeout(this.#pause);
    this.#pause = undefined;
  }

  #leave() {
    this.#awaitNoMore();
    if (waiting.delete(this)) filled -= this.size;
    this.#pieces = [];
  }
}

function whoHoldsMost(bodies: Body[], nameOf: (line: Line) => string) {
  const held = new Map<string, number>();
  for (const { line, size } of bodies) held.set(nameOf(line), (held.get(nameOf(line)) ?? 0) + size);
  return [...held].reduce((most, other) => (other[1] > most[1] ? other : most))[0];
}

function makeRoom() {
  const holder = whoHoldsMost([...waiting], (line) => line.holder);
  const ofHolder = [...waiting].filter(({ line }) => line.holder === holder);
  const name = whoHoldsMost(ofHolder, ({ line }) => line);
  const now = performance.now();
  // Many share an address: bodies that never end have been there for long, and whoever has just come goes soon.
  const weightOf = ({ size, since }: Body) => size * (now - since);
  const ofLine = ofHolder.filter(({ line }) => line.line === name);
  for (const body of ofLine.sort((one, other) => weightOf(other) - weightOf(one))) {
    // Some more than is needed, so that not each piece of a flood looks through all that wait.
    if (filled < room * 0.9) return;
    body.destroy(
      new Refusal(503, 'TOO_MUCH_AT_ONCE', 'You send too much at once', { headers: { 'Retry-After': '10' } })
    );
  }
}
