import type { DocumentKeypoint, PortfolioDocumentType } from '#contract/assurance-settings.ts';
import { typeTemplates } from '#domain/property-types.ts';
import { catalogue, type CatalogueField, type CatalogueKey, type Kind, type Subject } from './catalogue.ts';
import { dateLabels, meaningOf } from './labels.ts';
import { hasWord, linesIn, namesPattern, wording } from './wording.ts';

export type PaperField = {
  key: string;
  data_type: CatalogueField['data_type'];
  /** What the value is about; empty for a field that only its own labels tell. */
  subjects: Subject[];
  /** The labels that people gave it, in plain spelling. */
  labels: string[];
};

export type PaperType = {
  key: string;
  /** It belongs to the portfolio, or to every portfolio, as leases do. */
  isOwn: boolean;
  /** The kind of the catalogue that it is. */
  catalogueKey?: CatalogueKey;
  /** The names that people gave it. */
  ownNames?: RegExp;
  fields: PaperField[];
};

export type OwnType = Pick<PortfolioDocumentType, 'key' | 'name' | 'aliasesText' | 'retired'> & {
  keypoints: Pick<DocumentKeypoint, 'key' | 'label' | 'data_type' | 'labelsText'>[];
};

export const kindOf = ({ catalogueKey }: PaperType): Kind | undefined =>
  catalogueKey && catalogue[catalogueKey];

/** A portfolio's types, leases, and what else papers about property can be: those must not be taken for the others. */
export function paperTypes(own: readonly OwnType[]): PaperType[] {
  // Of two with the same names, the one that people have added is meant, and not the one that was there from the start.
  const isFirst = ({ key }: OwnType) => typeTemplates.some((template) => template.key === key);
  const types = own
    .filter(({ retired }) => !retired)
    .toSorted((one, other) => Number(isFirst(one)) - Number(isFirst(other)))
    .map(ownType);
  const known = new Set(types.map(({ catalogueKey }) => catalogueKey));
  const others = Object.entries(catalogue as Record<string, Kind>).flatMap(
    ([key, { fields }]): PaperType[] =>
      known.has(key as CatalogueKey)
        ? []
        : [
            {
              key,
              isOwn: key === 'lease',
              catalogueKey: key as CatalogueKey,
              fields: fields.map((field) => ({ ...field, labels: [] }))
            }
          ]
  );
  return [...types, ...others];
}

/**
 * Which types serve whoever asks for another one: of two that share a name only one gets the papers that bear it, and a closer
 * name, as "Polisa osiguranja imovine", takes papers from the kind that it belongs to. Only where somebody asks for these by
 * that name are they something else.
 */
export function namesakesIn(own: readonly OwnType[], isAskedFor: (key: string) => boolean) {
  const types = own.map((type) => ({ ...type, names: linesIn(`${type.name}\n${type.aliasesText}`) }));
  return (wanted: string) => {
    const names = types.find(({ key }) => key === wanted)?.names ?? [];
    return types
      .filter(({ key, retired }) => key !== wanted && !retired)
      .filter(
        (type) =>
          type.names.some((name) => names.includes(name)) ||
          (!isAskedFor(type.key) && catalogueKeyOf(type) === wanted)
      )
      .map(({ key }) => key);
  };
}

/** The kind of the catalogue that a portfolio's own type is. */
export const catalogueKeyOf = ({ name, aliasesText }: Pick<OwnType, 'name' | 'aliasesText'>) =>
  kindNamed(linesIn(`${name}\n${aliasesText}`));

function ownType(type: OwnType): PaperType {
  const { key, name, aliasesText, keypoints } = type;
  const names = `${name}\n${aliasesText}`;
  const catalogueKey = catalogueKeyOf(type);
  const kind = catalogueKey && (catalogue[catalogueKey] as Kind);
  const fields = keypoints.flatMap((keypoint): PaperField[] => {
    const labels = linesIn(`${keypoint.label}\n${keypoint.labelsText}`);
    const field = { key: keypoint.key, data_type: keypoint.data_type, labels };
    const subject = subjectOf(keypoint.data_type, labels);
    // An energy certificate covers nothing, though its template asks.
    if (catalogueKey === 'energy' && subject === 'coverage') return [];
    const known = kind?.fields.find(({ subjects }) => subjects[0] === subject);
    return [{ ...field, subjects: known?.subjects ?? (subject ? [subject] : []) }];
  });
  // What every lease tells is known without the portfolio's fields.
  const ofLease = catalogueKey === 'lease' ? catalogue.lease.fields : [];
  const more = ofLease.filter((known) => !fields.some(({ key }) => key === known.key));
  return {
    key,
    isOwn: true,
    catalogueKey,
    ownNames: namesPattern(names),
    fields: [...fields, ...more.map((one) => ({ ...one, labels: [] }))]
  };
}

/** The kind that most of the names mean. */
function kindNamed(names: string[]) {
  const counts = Object.entries(catalogue).map(([key, kind]) => ({
    key: key as CatalogueKey,
    count: names.filter((name) => hasWord(kind.names, name)).length
  }));
  const [best] = counts.sort((one, other) => other.count - one.count);
  return best!.count > 0 ? best!.key : undefined;
}

/** "Broj spratova" counts floors. */
const numberNames = wording(`
  (broj|br|sifra)( (polise|lista( nepokretnosti)?|dozvole|resenja|ugovora|dokumenta|sertifikata|pasosa|zapisnika|predmeta))?
  ((policy|permit|certificate|document|title|lease|contract|file|report) )?(number|no), reference, folio
  [a-z]*(nummer|zahl), nr, [a-z]*zeichen, (stevilka|st)( (police|dovoljenja|izkaznice|odlocbe|pogodbe|dokumenta))?
`);
const coverageNames = wording(`
  pokri[cv]*, osiguran* (rizi*|opasnost*), coverage, cover, perils, insured risks, deckung*, versicherte gefahren, kritj*, zavarovan* nevarnost*, cobertura
`);

function subjectOf(type: DocumentKeypoint['data_type'], labels: string[]): Subject | undefined {
  if (type === 'date') return meaningOf(dateLabels, labels) as Subject | undefined;
  if (type !== 'string') return;
  const isNumber = labels.some((label) => label.replace(numberNames, '') === '');
  if (labels.some((label) => label.search(coverageNames) === 0)) return 'coverage';
  return isNumber ? 'number' : undefined;
}
