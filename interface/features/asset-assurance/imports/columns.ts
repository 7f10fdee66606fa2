import { importFields, type ImportField } from '#contract/assurance-imports.ts';
import { foldLetters } from '#domain/search-text.ts';

/** A header for each field; "" where the table has none. */
export type Mapping = Record<ImportField, string>;

/** What other systems, people and this page call the columns, in each language, as `written` writes it. */
const otherNames: Partial<Record<ImportField, string[]>> = {
  display_name: ['property_name', 'name', 'naziv', 'objekat', 'bezeichnung', 'objekt', 'ime'],
  canonical_key: [
    ...['internal_id', 'internal_code', 'property_id', 'id', 'sifra', 'oznaka', 'nummer', 'objektnummer'],
    ...['stevilka', 'vasa_sifra', 'your_id', 'ihre_nummer', 'reference', 'zeichen']
  ],
  entity_type: [
    ...['type', 'vrsta', 'art', 'objekat,_jedinica_ili_zakup', 'building,_unit_or_lease'],
    ...['objekt,_einheit_oder_mietvertrag', 'stavba,_enota_ali_najem']
  ],
  parent_key: [
    'parent',
    'parent_id',
    'building_id',
    'pripada',
    'pripada_objektu',
    'deo_objekta',
    'sifra_objekta',
    'gehort_zu',
    'pripada_stavbi',
    'sifra_objekta_kome_pripada',
    'id_of_its_building',
    'nummer_des_objekts,_zu_dem_es_gehort',
    'sifra_objekta,_ki_mu_pripada'
  ],
  address_line: [
    ...['street_address', 'address', 'adresa', 'ulica', 'adresse', 'strasse', 'straße', 'naslov'],
    ...['ulica_i_broj', 'street_and_number', 'straße_und_nummer', 'strasse_und_nummer', 'ulica_in_stevilka']
  ],
  postal_code: ['postcode', 'zip', 'postanski_broj', 'plz', 'postleitzahl', 'postna_stevilka'],
  city: ['town', 'mesto', 'grad', 'ort', 'stadt', 'kraj'],
  country_code: ['country', 'drzava', 'land'],
  registry_reference: ['cadastre', 'land_register', 'katastar', 'parcela', 'grundbuch', 'kataster'],
  unit_reference: [
    ...['unit', 'unit_number', 'jedinica', 'broj_jedinice', 'oznaka_jedinice', 'einheit'],
    ...['nummer_der_einheit', 'enota', 'oznaka_enote']
  ],
  asset_class: ['category', 'use', 'namena', 'nutzung', 'namembnost'],
  latitude: ['lat', 'sirina', 'geografska_sirina', 'breitengrad', 'zemljepisna_sirina'],
  longitude: [
    ...['lng', 'lon', 'duzina', 'geografska_duzina', 'langengrad', 'dolzina', 'zemljepisna_dolzina']
  ],
  valid_from: [
    ...['from', 'od', 'vazi_od', 'von', 'gultig_ab', 'velja_od', 'u_portfoliju_od', 'in_the_portfolio_since'],
    ...['im_portfolio_seit', 'v_portfelju_od']
  ],
  valid_to: [
    ...['to', 'until', 'do', 'vazi_do', 'bis', 'gultig_bis', 'velja_do', 'u_portfoliju_do'],
    ...['in_the_portfolio_until', 'im_portfolio_bis', 'v_portfelju_do']
  ]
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
