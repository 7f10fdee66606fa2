import { buffer } from 'node:stream/consumers';
import sharp from 'sharp';
import { toTile } from './preview-drawing.ts';

// A program of its own, which can be ended: it reads an SVG and writes the picture of its tile.
process.stdout.write(await toTile(sharp(await buffer(process.stdin))));
