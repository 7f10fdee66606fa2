type Coordinates = { latitude: number; longitude: number };

/**
 * "44.8163, 20.4712" as maps give it, also with the comma of the user's language. Undefined for what is none, null for
 * nothing.
 */
export function readCoordinates(text: string): Coordinates | null | undefined {
  const written = text.trim().replace(/°/g, '');
  if (!written) return null;
  // Where the decimals have a comma, only a space or a semicolon can part the two.
  const parts = /^-?\d+,\d+(\s*;\s*|,?\s+)-?\d+,\d+$/.test(written)
    ? written.split(/\s*;\s*|,?\s+/).map((part) => part.replace(',', '.'))
    : written.split(/\s*[,;]\s*|\s+/);
  const [latitude, longitude] = parts.map(Number);
  const isPlace =
    parts.length === 2 &&
    parts.every((part) => /^-?\d+(\.\d+)?$/.test(part)) &&
    Math.abs(latitude!) <= 90 &&
    Math.abs(longitude!) <= 180;
  return isPlace ? { latitude: latitude!, longitude: longitude! } : undefined;
}

export const writeCoordinates = ({
  latitude,
  longitude
}: Partial<Record<keyof Coordinates, number | null>>) =>
  latitude == null || longitude == null ? '' : `${latitude}, ${longitude}`;
