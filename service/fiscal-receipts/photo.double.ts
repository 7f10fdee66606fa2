import sharp from 'sharp';
import { renderSVG } from 'uqr';
import { allowSvg, refuseSvg } from '../core/svg.ts';

/** The code of a receipt as a picture. */
export async function drawCode(address: string, width: number) {
  allowSvg();
  const code = await sharp(Buffer.from(renderSVG(address, { border: 4 })), { density: 300 })
    .resize(width)
    .png()
    .toBuffer();
  refuseSvg();
  return code;
}
