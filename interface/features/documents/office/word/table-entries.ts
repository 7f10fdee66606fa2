import { deleteTable, mergeCells } from '@eigenpal/docx-editor-core/prosemirror';
import type { Command } from 'prosemirror-state';
import type { ActionEntry } from '#components/ActionListItem.svelte';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import {
  addColumnLeft,
  addColumnRight,
  addRowAbove,
  addRowBelow,
  deleteColumn,
  deleteRow
} from './table-commands.ts';
import type { WordDocument } from './word.svelte.ts';

type Entry = [label: PlainMessageKey, icon: ActionEntry['icon'], command: Command, startsGroup?: boolean];

const entries: Entry[] = [
  ['officeEditor.rowAbove', 'lucide:between-horizontal-start', addRowAbove],
  ['officeEditor.rowBelow', 'lucide:between-horizontal-end', addRowBelow],
  ['officeEditor.columnLeft', 'lucide:between-vertical-start', addColumnLeft],
  ['officeEditor.columnRight', 'lucide:between-vertical-end', addColumnRight],
  ['officeEditor.mergeCells', 'lucide:table-cells-merge', mergeCells, true],
  ['officeEditor.deleteRow', 'lucide:trash-2', deleteRow, true],
  ['officeEditor.deleteColumn', 'lucide:trash-2', deleteColumn],
  ['officeEditor.deleteTable', 'lucide:trash-2', deleteTable]
];

/** What can be done with the table around the cursor. */
export const tableEntries = (word: WordDocument): ActionEntry[] =>
  entries.map(([label, icon, command, startsGroup]) => ({
    label: translate(label),
    icon,
    startsGroup,
    onselect: () => word.run(command)
  }));
