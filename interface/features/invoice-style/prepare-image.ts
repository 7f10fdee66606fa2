import { isStoredImage } from '#domain/invoice-style.ts';

const maxFileSize = 5 * 1024 * 1024;
const longestSide = 2000;
const tries = 8;
const shrinking = 0.8;

type ImageFault = 'imageType' | 'imageSize' | 'imageInvalid';

class ImageError extends Error {
  readonly code: ImageFault;
  constructor(code: ImageFault) {
    super(code);
    this.code = code;
  }
}

/** Makes a chosen picture small enough to be kept with the company's record. Answers its data address. */
export async function prepareLogoImage(file: File): Promise<string> {
  if (file.type !== 'image/png' && file.type !== 'image/jpeg') throw new ImageError('imageType');
  if (file.size > maxFileSize) throw new ImageError('imageSize');
  const address = URL.createObjectURL(file);
  try {
    return shrink(await decode(address), file.type);
  } catch (error) {
    throw error instanceof ImageError ? error : new ImageError('imageInvalid');
  } finally {
    URL.revokeObjectURL(address);
  }
}

async function decode(address: string) {
  const image = new Image();
  image.src = address;
  await image.decode();
  if (!image.naturalWidth || !image.naturalHeight) throw new ImageError('imageInvalid');
  return image;
}

function shrink(image: HTMLImageElement, type: string) {
  const { naturalWidth, naturalHeight } = image;
  const scale = Math.min(1, longestSide / Math.max(naturalWidth, naturalHeight));
  let width = atLeastOne(naturalWidth * scale);
  let height = atLeastOne(naturalHeight * scale);
  for (let round = 0; round < tries; round += 1) {
    const stored = encode(image, width, height, type);
    if (isStoredImage(stored)) return stored;
    width = atLeastOne(width * shrinking);
    height = atLeastOne(height * shrinking);
  }
  throw new ImageError('imageSize');
}

const atLeastOne = (side: number) => Math.max(1, Math.round(side));

function encode(image: HTMLImageElement, width: number, height: number, type: string) {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new ImageError('imageInvalid');
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, width, height);
  return canvas.toDataURL(type, 0.9);
}
