import type { Readable } from 'node:stream';
import type { MultipartFile } from '@fastify/multipart';
import type { FastifyRequest } from 'fastify';
import type { TObject } from 'typebox';
import type { Endpoint } from '#contract/endpoint.ts';
import { Arrival } from './bodies.ts';
import type { StoreFile } from './files.ts';
import type { Upload } from './handle.ts';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';
import { largestBodyOf } from './sizes.ts';
import { myTurn } from './turns.ts';

const usualFile = 512 * 1024 ** 2;
const largeFile = 16 * 1024 ** 3;
/** Nobody asked for these, and they fall out, as those of a record do. */
const spareFields = 10;

/** Stores the files of a form while they arrive, and answers once all of it is there and its sender's turn has come. */
export async function readForm(
  service: Service,
  storeFile: StoreFile,
  request: FastifyRequest,
  endpoint: Endpoint,
  fileSize = endpoint.files === 'large' ? largeFile : usualFile
) {
  const { raw } = request;
  const uploads: Upload[] = [];
  const fields: Record<string, unknown> = {};
  const longest = largestBodyOf(endpoint);
  let length = 0;
  let file: Readable | undefined;

  const { promise: ended, reject: end } = Promise.withResolvers<never>();
  ended.catch(() => {});
  const arrival = new Arrival(service, request, (why) => {
    end(why);
    // Its parts end then as they do when the connection breaks.
    raw.emit('error', why);
  });
  // What goes to the disk takes no room.
  const note = (piece: Buffer) => (file?.readableEnded === false ? arrival.goesOn() : arrival.add(piece));
  const parts = request.parts({
    limits: {
      fileSize,
      files: endpoint.files === 'large' ? 1 : endpoint.files,
      fieldSize: longest,
      fields: spareFields + Object.keys((endpoint.body as TObject | undefined)?.properties ?? {}).length
    }
  });
  try {
    raw.on('data', note);
    for await (const part of received(parts)) {
      if (part.type === 'field') {
        length += String(part.value).length;
        if (part.valueTruncated || length > longest) {
          throw new Refusal(413, 'FORM_TOO_LARGE', 'The fields of this form hold too much');
        }
        // A form ends its lines with two signs, whatever was typed.
        fields[part.fieldname] = String(part.value).replaceAll('\r\n', '\n');
        arrival.keep(length);
        continue;
      }
      file = part.file;
      arrival.keep(length);
      const stored = await storeFile(wholeFile(part));
      uploads.push({ field: part.fieldname, name: sentName(part.filename), type: part.mimetype, ...stored });
    }
    await Promise.race([myTurn(arrival.line), ended]);
    return { fields, uploads };
  } catch (error) {
    // Browsers read no answer before they have sent everything.
    raw.unpipe().resume();
    throw error;
  } finally {
    raw.off('data', note);
    arrival.leave();
  }
}

/** Forms write the signs that would end a name in another way. */
const sentName = (name: string) => name.replace(/%(22|0D|0A)/g, (sign) => decodeURIComponent(sign));

/** What breaks on its way here is no fault of the service. */
async function* received<Part>(parts: AsyncIterable<Part>) {
  try {
    yield* parts;
  } catch (error) {
    if (error instanceof Refusal || (error as { statusCode?: number }).statusCode) throw error;
    throw new Refusal(400, 'UPLOAD_BROKEN_OFF', 'The upload did not arrive whole');
  }
}

/** What exceeds the limit is cut off there. Said before the store has its end, nothing of it is kept. */
async function* wholeFile({ file, filename }: MultipartFile) {
  yield* received(file as AsyncIterable<Uint8Array>);
  if (file.truncated) throw new Refusal(413, 'FILE_TOO_LARGE', `${filename} is too large`);
}
