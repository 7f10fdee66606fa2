/*
 * Turns rows of the document register into readable words and saves them as a CSV file. The small
 * functions each make one cell's text from a row, and saveRegister hands them over as column
 * values, so a change to one of them also changes the exported file. Labels and states are
 * translated when the file is saved.
 */
import type { DocumentRegisterItem } from '#contract/assurance-documents.ts';
import { saveCsvFile } from '#core/csv.ts';
import { localDay } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { failureOf } from '../sources/words.ts';

/** "Polisa 2025" for "Polisa 2025.pdf": a register tells papers apart, and no files. */
export const withoutEnding = (title: string) => title.replace(/(?<=.)\.[a-z]{2,4}$/i, '');

/**
 * An empty title gets the translated label instead. A title of just ".pdf" stays whole, because an
 * ending is cut only after at least one other character.
 */
export const nameOf = ({ title }: DocumentRegisterItem) =>
  withoutEnding(title) || translate('assetAssurance.register.hidden');
/** What kind of paper it is, or why nobody knows. */
export const typeOf = ({ category_name: name, health_error: fault }: DocumentRegisterItem) =>
  name || (fault ? failureOf(fault) : translate('realEstate.documents.categories.unknown'));
/**
 * A document without entities gives an empty cell.
 */
export const propertiesOf = ({ entities }: DocumentRegisterItem) =>
  entities.map((entity) => entity.display_name).join(', ');
export const stateOf = ({ state }: DocumentRegisterItem) => translate(`realEstate.documents.states.${state}`);

/** The documents as a table for spreadsheets. */
export const saveRegister = (rows: DocumentRegisterItem[]) =>
  saveCsvFile({
    rows,
    fileName: `${translate('realEstate.documents.title')} ${localDay()}.csv`,
    columns: [
      { label: translate('assetAssurance.register.name'), value: nameOf },
      { label: translate('realEstate.documents.category'), value: typeOf },
      { label: translate('realEstate.documents.properties'), value: propertiesOf },
      { label: translate('realEstate.documents.status'), value: stateOf },
      {
        label: translate('realEstate.documents.updated'),
        // The timestamp is parsed into a Date first, as localDay is given one here.
        value: ({ updated_at: at }) => localDay(new Date(at)),
        isDay: true
      },
      { label: translate('assetAssurance.register.size'), value: ({ size_bytes: size }) => size }
    ]
  });
