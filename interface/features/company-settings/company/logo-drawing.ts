export type LogoEdit = {
  /** 1 shows the whole picture. */
  zoom: number;
  /** How far the picture was moved, as a part of the frame. */
  x: number;
  y: number;
  /** In degrees, by quarters. */
  rotation: number;
  background: 'transparent' | 'white';
};
export const untouched: LogoEdit = { zoom: 1, x: 0, y: 0, rotation: 0, background: 'transparent' };

/** The frame is as wide and high as the turned picture, and no side of it longer than that. */
export function placeLogo(width: number, height: number, edit: LogoEdit, maxSide: number) {
  const isLying = edit.rotation % 180 !== 0;
  const [across, down] = isLying ? [height, width] : [width, height];
  const fit = Math.min(1, maxSide / Math.max(across, down));
  return {
    width: Math.max(1, Math.round(across * fit)),
    height: Math.max(1, Math.round(down * fit)),
    scale: fit * edit.zoom
  };
}

export function drawLogoCanvas(
  canvas: HTMLCanvasElement,
  image: HTMLImageElement,
  edit: LogoEdit,
  maxSide = 1024
) {
  const { width, height, scale } = placeLogo(image.naturalWidth, image.naturalHeight, edit, maxSide);
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('logo-canvas-unavailable');
  context.clearRect(0, 0, width, height);
  if (edit.background === 'white') {
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, width, height);
  }
  context.imageSmoothingEnabled = true;
  context.imageSmoothingQuality = 'high';
  context.translate((0.5 + edit.x) * width, (0.5 + edit.y) * height);
  context.scale(scale, scale);
  context.rotate((edit.rotation * Math.PI) / 180);
  context.drawImage(image, -image.naturalWidth / 2, -image.naturalHeight / 2);
}
