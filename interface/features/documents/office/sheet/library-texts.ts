import deTexts from '@univerjs/preset-sheets-core/locales/de-DE';
import enTexts from '@univerjs/preset-sheets-core/locales/en-US';
import { LocaleType, merge, type ILanguagePack } from '@univerjs/presets';
import { getLanguage, translate } from '#core/language.svelte.ts';

/** The library's help with formulas exists in these languages only. */
export const hasFormulaHelp = () => ['en', 'de'].includes(getLanguage());

/** What the library says by itself comes in the user's language, too. */
export function libraryTexts() {
  const [locale, texts] = getLanguage() === 'de' ? [LocaleType.DE_DE, deTexts] : [LocaleType.EN_US, enTexts];
  return { locale, locales: { [locale]: merge({}, texts, ownTexts()) as ILanguagePack } };
}

function ownTexts() {
  const number = {
    error: translate('officeEditor.sheetNotes.problem'),
    forceStringInfo: translate('officeEditor.sheetNotes.numberAsText'),
    convertToNumber: translate('officeEditor.sheetNotes.toNumber')
  };
  const merged = translate('officeEditor.sheetNotes.merged');
  const useKeys = translate('officeEditor.sheetNotes.useKeys');
  const circle = translate('officeEditor.sheetNotes.circle');
  const buttons = { confirm: translate('common.confirm'), cancel: translate('common.cancel') };
  return {
    design: { Confirm: buttons },
    sheets: { info: { overlappingSelections: merged, acrossMergedCell: merged, partOfCell: merged } },
    'sheets-numfmt-ui': { info: number },
    'sheets-ui': {
      button: buttons,
      info: {
        ...number,
        problem: number.error,
        overwriteCellContent: translate('officeEditor.sheetNotes.overwrite')
      },
      merge: {
        confirm: {
          warning: number.error,
          dismantleMergeCellWarning: translate('officeEditor.sheetNotes.split')
        }
      },
      clipboard: {
        paste: {
          exceedMaxCells: translate('officeEditor.sheetNotes.tooMany'),
          overlappingMergedCells: merged
        },
        shortCutNotify: { title: useKeys, useShortCutInstead: useKeys }
      },
      rightClick: {
        deleteAllRowsAlert: translate('officeEditor.sheetNotes.lastRows'),
        deleteAllColumnsAlert: translate('officeEditor.sheetNotes.lastColumns')
      }
    },
    'sheets-formula-ui': {
      calculation: { circularTitle: number.error, circular: circle },
      error: {
        title: number.error,
        divByZero: translate('officeEditor.sheetNotes.divByZero'),
        name: translate('officeEditor.sheetNotes.name'),
        value: translate('officeEditor.sheetNotes.value'),
        num: translate('officeEditor.sheetNotes.number'),
        na: translate('officeEditor.sheetNotes.notFound'),
        cycle: circle,
        ref: translate('officeEditor.sheetNotes.reference'),
        spill: translate('officeEditor.sheetNotes.spill'),
        calc: translate('officeEditor.sheetNotes.calculation'),
        error: translate('officeEditor.sheetNotes.calculation'),
        null: translate('officeEditor.sheetNotes.reference')
      }
    }
  };
}
