type Channels = [red: number, green: number, blue: number];

export const white = '#ffffff';
export const ink = '#1b2024';
const black = '#000000';

const channelsOf = (color: string) =>
  [1, 3, 5].map((start) => parseInt(color.slice(start, start + 2), 16)) as Channels;

const toColor = (channels: number[]) =>
  `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;

/** `share` of the first colour, the rest of the second. */
export function mix(color: string, other: string, share: number) {
  const others = channelsOf(other);
  return toColor(channelsOf(color).map((channel, index) => channel * share + others[index]! * (1 - share)));
}

function luminance(color: string) {
  const [red, green, blue] = channelsOf(color).map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as Channels;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function contrast(a: string, b: string) {
  const [light, dark] = [luminance(a), luminance(b)].sort((x, y) => y - x) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

const readable = 4.5;

/** The colour itself where it can be read on white paper, else darkened until it can. */
export function inkOf(color: string) {
  let readableInk = color.toLowerCase();
  while (contrast(readableInk, white) < readable) readableInk = mix(readableInk, black, 0.9);
  return readableInk;
}

/** Text on a coloured ground: white, else the wanted colour, else whatever is read best. */
export function textOn(ground: string, wanted = ink) {
  const choices = [white, wanted, ink, black];
  // One of white and black can always be read.
  return choices.find((color) => contrast(color, ground) >= readable) ?? black;
}
