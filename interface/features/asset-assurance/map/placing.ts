import { foldText } from '#domain/search-text.ts';
import data from '#domain/towns.json' with { type: 'json' };
import type { BuildingReadiness } from '#contract/asset-assurance.ts';
import { flatten, type FlatSpot, type Spot } from './projection.ts';

export type Property = Pick<
  BuildingReadiness,
  'id' | 'display_name' | 'address' | 'city' | 'country_code' | 'latitude' | 'longitude'
>;
export type Precision = 'coordinates' | 'address' | 'city' | (string & {});
/** What somebody has found out about an address. */
export type Location = {
  status: string;
  latitude?: number | null;
  longitude?: number | null;
  precision: Precision;
};
export type Point<P extends Property = Property> = Spot & {
  property: P;
  flat: FlatSpot;
  approximate: boolean;
  precision: Precision;
};

export type Town = Spot & { name: string; /** 1 is large, 3 small. */ size: number; flat: FlatSpot };

export const towns: ReadonlyMap<string, readonly Town[]> = new Map(
  Object.entries(data.towns).map(([country, list]) => [
    country,
    list.split(';').map((entry) => {
      const [name = '', lat, lng, size] = entry.split(',');
      const spot = { lat: Number(lat), lng: Number(lng) };
      return { name, ...spot, size: Number(size), flat: flatten(spot) };
    })
  ])
);

/** By name; of several that share it, the larger one. "Krems" is also "Krems an der Donau". */
const townIndex = new Map(
  [...towns].map(([country, list]) => {
    const index = new Map<string, Town>();
    for (const town of list) {
      const name = foldText(town.name);
      if (!index.has(name)) index.set(name, town);
    }
    for (const town of list) {
      const short = foldText(town.name).split(/ (?:an|am|im|in|bei|ob|na|pri) |, | \(/)[0]!;
      if (!index.has(short)) index.set(short, town);
    }
    return [country, index] as const;
  })
);

function findTown({ city, country_code: country }: Property) {
  // "Beograd-Zemun" and "Beograd (Vračar)" are in Beograd at least.
  const indexes = country ? [townIndex.get(country)] : [...townIndex.values()];
  for (const name of [city, city.split(/[-,(/]/)[0]!]) {
    const folded = foldText(name);
    for (const index of indexes) {
      const town = index?.get(folded);
      if (town) return town;
    }
  }
}

const isOnMap = (lat: unknown, lng: unknown) =>
  typeof lat === 'number' &&
  typeof lng === 'number' &&
  // The flat map ends before the poles.
  Math.abs(lat) <= 85 &&
  Math.abs(lng) <= 180;

export const hasCoordinates = ({ latitude, longitude }: Property) => isOnMap(latitude, longitude);

/** Each property at its own coordinates, else where its address was found, else in its town; others are left out. */
export function placeProperties<P extends Property>(
  properties: readonly P[],
  locations: ReadonlyMap<string, Location> = new Map()
): Point<P>[] {
  return properties.flatMap((property) => {
    const at = (lat: number, lng: number, precision: Precision) => ({
      property,
      lat,
      lng,
      flat: flatten({ lat, lng }),
      precision,
      approximate: precision !== 'coordinates' && precision !== 'address'
    });
    if (hasCoordinates(property)) return at(property.latitude!, property.longitude!, 'coordinates');
    const found = locations.get(property.id);
    if (found?.status === 'located' && isOnMap(found.latitude, found.longitude))
      return at(found.latitude!, found.longitude!, found.precision);
    const town = findTown(property);
    return town ? at(town.lat, town.lng, 'city') : [];
  });
}
