import { importFields, type ImportField } from '#contract/assurance-imports.ts';
import { foldLetters } from '#domain/search-text.ts';

/** A header for each field; "" where the table has none. */
export type Mapping = Record<ImportField, string>;

/** What other systems and people call the columns, as `written` writes it. */
const otherNames: Partial<Record<ImportField, string[]>> = {
  display_name: ['property_name', 'name', 'naziv', 'objekat', 'bezeichnung', 'objekt', 'ime'],
  canonical_key: [
    ...['internal_id', 'internal_code', 'property_id', 'id', 'sifra', 'oznaka', 'nummer', 'objektnummer'],
    'stevilka'
  ],
  entity_type: ['type', 'vrsta', 'art'],
  parent_key: [
    'parent',
    'parent_id',
    'building_id',
    'pripada',
    'pripada_objektu',
    'deo_objekta',
    'sifra_objekta',
    'gehort_zu',
    'pripada_stavbi'
  ],
  address_line: ['street_address', 'address', 'adresa', 'ulica', 'adresse', 'strasse', 'straße', 'naslov'],
  postal_code: ['postcode', 'zip', 'postanski_broj', 'plz', 'postna_stevilka'],
  city: ['town', 'mesto', 'grad', 'ort', 'stadt', 'kraj'],
  country_code: ['country', 'drzava', 'land'],
  registry_reference: ['cadastre', 'land_register', 'katastar', 'parcela', 'grundbuch', 'kataster'],
  unit_reference: ['unit', 'unit_number', 'jedinica', 'broj_jedinice', 'einheit', 'enota'],
  asset_class: ['category', 'namena', 'nutzung', 'namembnost'],
  latitude: ['lat', 'sirina', 'geografska_sirina', 'breitengrad'],
  longitude: ['lng', 'lon', 'duzina', 'geografska_duzina', 'langengrad', 'dolzina'],
  valid_from: ['from', 'od', 'vazi_od', 'von', 'gultig_ab', 'velja_od'],
  valid_to: ['to', 'until', 'do', 'vazi_do', 'bis', 'gultig_bis', 'velja_do']
};

/** "Street  Address" is "street_address". */
const written = (header: string) => foldLetters(header.trim()).replaceAll(/[\s-]+/g, '_');

/** The first column of the table that is called like a field belongs to it. */
export const guessMapping = (headers: readonly string[]) =>
  Object.fromEntries(
    importFields.map((field) => {
      const names = [field, ...(otherNames[field] ?? [])];
      return [field, headers.find((header) => names.includes(written(header))) ?? ''];
    })
  ) as Mapping;
