const types = ['image/png', 'image/jpeg'] as const;
const mostBytes = 10 * 1024 * 1024;
const mostPixels = 40_000_000;
/** In points; a picture is made smaller to fit in, and never larger. */
const room = { width: 260, height: 180 };

export class InvalidPicture extends Error {}

/** A picture for a page, with the size that it gets there. */
export async function readPicture(file: File, within = room) {
  const mimeType = types.find((type) => type === file.type);
  if (!mimeType || file.size > mostBytes) throw new InvalidPicture('Neither a PNG nor a JPEG, or too large');
  const picture = await createImageBitmap(file).catch(() => {
    throw new InvalidPicture('The picture could not be decoded');
  });
  const { width, height } = picture;
  picture.close();
  return { data: await file.arrayBuffer(), mimeType, ...fitPicture(width, height, within) };
}

export function fitPicture(width: number, height: number, within = room) {
  if (!width || !height || width * height > mostPixels) throw new InvalidPicture('Empty, or too many pixels');
  const scale = Math.min(1, within.width / width, within.height / height);
  return { width: width * scale, height: height * scale };
}
