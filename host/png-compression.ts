import { promisify } from 'node:util';
import { crc32, deflate, inflate } from 'node:zlib';

const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');

/** Packs the same picture tighter: scanners write fast, not small. */
export async function compressPng(png: Uint8Array): Promise<Buffer> {
  const chunks = readChunks(Buffer.from(png));
  const pixels = chunks.filter(({ type }) => type === 'IDAT').map(({ data }) => data);
  const packed = await promisify(deflate)(await promisify(inflate)(Buffer.concat(pixels)), { level: 9 });

  const firstPixels = chunks.findIndex(({ type }) => type === 'IDAT');
  const others = chunks.filter(({ type }) => type !== 'IDAT');
  others.splice(firstPixels, 0, { type: 'IDAT', data: packed });
  return Buffer.concat([signature, ...others.map(writeChunk)]);
}

type Chunk = { type: string; data: Buffer };

function readChunks(png: Buffer): Chunk[] {
  if (!png.subarray(0, 8).equals(signature)) throw new Error('not a PNG picture');
  const chunks: Chunk[] = [];
  for (let at = 8; at < png.length;) {
    const length = png.readUInt32BE(at);
    chunks.push({
      type: png.toString('latin1', at + 4, at + 8),
      data: png.subarray(at + 8, at + 8 + length)
    });
    at += 12 + length;
  }
  return chunks;
}

function writeChunk({ type, data }: Chunk): Buffer {
  const chunk = Buffer.alloc(12 + data.length);
  chunk.writeUInt32BE(data.length, 0);
  chunk.write(type, 4, 'latin1');
  data.copy(chunk, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, 8 + data.length)), 8 + data.length);
  return chunk;
}
