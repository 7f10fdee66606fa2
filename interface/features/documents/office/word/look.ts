import type { Style } from '@eigenpal/docx-editor-core/types/document';
import {
  createStyleResolver,
  extractSelectionState,
  getTableContext,
  type setAlignment
} from '@eigenpal/docx-editor-core/prosemirror';
import { redoDepth, undoDepth } from 'prosemirror-history';
import type { EditorState } from 'prosemirror-state';

type Alignment = Parameters<typeof setAlignment>[0];
type Resolver = ReturnType<typeof createStyleResolver>;

/** What the toolbar shows of the place where the user is. */
export type Look = {
  style: string;
  font: string;
  /** In points. */
  size: number;
  isBold: boolean;
  isItalic: boolean;
  isUnderlined: boolean;
  isStruck: boolean;
  color: string;
  highlight: string;
  alignment: Alignment;
  list?: 'bullet' | 'numbered';
  isInTable: boolean;
  isSelection: boolean;
  canUndo: boolean;
  canRedo: boolean;
};

export const plainLook: Look = {
  style: '',
  font: '',
  size: 11,
  isBold: false,
  isItalic: false,
  isUnderlined: false,
  isStruck: false,
  color: '#000000',
  highlight: 'none',
  alignment: 'left',
  isInTable: false,
  isSelection: false,
  canUndo: false,
  canRedo: false
};

export function readLook(state: EditorState, styles: Resolver): Look {
  const selection = extractSelectionState(state);
  const style = selection?.styleId ?? styles.getDefaultParagraphStyle()?.styleId ?? '';
  const ofStyle = styles.resolveParagraphStyle(style);
  const text = { ...ofStyle.runFormatting, ...selection?.textFormatting };
  const paragraph = { ...ofStyle.paragraphFormatting, ...selection?.paragraphFormatting };
  const isNumbered = state.selection.$from.parent.attrs.listIsBullet === false;
  return {
    style,
    font: text.fontFamily?.ascii ?? text.fontFamily?.hAnsi ?? '',
    size: (text.fontSize ?? 20) / 2,
    isBold: Boolean(text.bold),
    isItalic: Boolean(text.italic),
    isUnderlined: Boolean(text.underline) && text.underline?.style !== 'none',
    isStruck: Boolean(text.strike),
    color: text.color?.rgb ? `#${text.color.rgb}` : '#000000',
    highlight: text.highlight ?? 'none',
    alignment: paragraph.alignment ?? 'left',
    list: paragraph.numPr?.numId ? (isNumbered ? 'numbered' : 'bullet') : undefined,
    isInTable: getTableContext(state).isInTable,
    isSelection: !state.selection.empty,
    canUndo: undoDepth(state) > 0,
    canRedo: redoDepth(state) > 0
  };
}

/** The styles that a document offers for its paragraphs, the plain one first. */
export function offeredStyles(styles: Resolver): Style[] {
  const plain = styles.getDefaultParagraphStyle();
  const others = styles
    .getParagraphStyles()
    .filter((style) => style !== plain && style.qFormat && !style.hidden && !style.semiHidden);
  return plain ? [plain, ...others] : others;
}
