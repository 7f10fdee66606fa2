import type { DocxEditorRef } from '@eigenpal/docx-editor-react';
import { Plugin, type EditorState } from 'prosemirror-state';
import { cellAround } from 'prosemirror-tables';
import { Step, StepMap, StepResult } from 'prosemirror-transform';
import type { Node } from 'prosemirror-model';

/** In twips: the twentieth part of a point. */
export type Margins = Record<'marginTop' | 'marginBottom' | 'marginLeft' | 'marginRight', number>;
type Section = Partial<Margins> & { pageWidth?: number; pageHeight?: number; gutter?: number };

export const twipsPerCentimetre = 1440 / 2.54;
/** What must remain of a page between its margins: half an inch. */
const leastRoom = 720;
/** What cells leave free at both sides of their text. */
const besideCell = 108;

/** The page that sections have which don't say otherwise. */
const usual = { marginTop: 1440, marginBottom: 1440, marginLeft: 1440, marginRight: 1440 };
const usualPage = { pageWidth: 12_240, pageHeight: 15_840 };

const lastSection = (editor: DocxEditorRef): Section => {
  const { document } = editor.getDocument()!.package;
  return (document.finalSectionProperties ??= {});
};

/**
 * The last section's margins lie beside the text and not in it. As a step of the text's history, changing them can be
 * taken back like everything else.
 */
class LastMarginsStep extends Step {
  readonly from: Margins;
  readonly to: Margins;

  constructor(from: Margins, to: Margins) {
    super();
    this.from = from;
    this.to = to;
  }
  override apply = (doc: Node) => StepResult.ok(doc);
  override getMap = () => StepMap.empty;
  override invert = () => new LastMarginsStep(this.to, this.from);
  override map = () => this;
  override toJSON = () => ({ stepType: 'lastMargins', from: this.from, to: this.to });
}

/** The pages are drawn by the section's object, and only a new one tells the library that it has changed. */
function changeLastSection(editor: DocxEditorRef, margins: Margins) {
  const section = lastSection(editor);
  // Also the old one, which is saved until the new one has been taken over.
  Object.assign(section, margins);
  const changed = { ...section };
  const opened = editor.getDocument()!;
  const { document } = opened.package;
  const sections = document.sections?.map((one) =>
    one.properties === section ? { ...one, properties: changed } : one
  );
  editor.loadDocument({
    ...opened,
    package: { ...opened.package, document: { ...document, sections, finalSectionProperties: changed } }
  });
}

/** Puts the last section's margins into the document, also when the user undoes them. */
export const marginsPlugin = (editor: () => DocxEditorRef, onchange: () => void) =>
  new Plugin({
    state: {
      init: () => undefined,
      apply({ steps }) {
        for (const step of steps) {
          if (!(step instanceof LastMarginsStep)) continue;
          changeLastSection(editor(), step.to);
          onchange();
        }
      }
    }
  });

/** The paragraph that ends the section around the selection, and carries its page; the last section has none. */
function sectionEnd({ doc, selection }: EditorState) {
  let end: { at: number; section: Section } | undefined;
  doc.forEach((node, at) => {
    const section = node.attrs._sectionProperties as Section | null;
    if (!end && section && at + node.nodeSize > selection.from) end = { at, section };
  });
  return end;
}

const sectionAt = (editor: DocxEditorRef, state: EditorState) => ({
  ...usual,
  ...usualPage,
  ...(sectionEnd(state)?.section ?? lastSection(editor))
});

export function marginsAt(editor: DocxEditorRef, state: EditorState): Margins {
  const { marginTop, marginBottom, marginLeft, marginRight } = sectionAt(editor, state);
  return { marginTop, marginBottom, marginLeft, marginRight };
}

/** What a page, or the cell around the cursor, has for text and pictures, in twips. */
export function roomAt(editor: DocxEditorRef, state: EditorState) {
  const { pageWidth, pageHeight, marginTop, marginBottom, marginLeft, marginRight } = sectionAt(
    editor,
    state
  );
  const { width, widthType } = cellAround(state.selection.$from)?.nodeAfter?.attrs ?? {};
  return {
    width: widthType === 'dxa' ? width - 2 * besideCell : pageWidth - marginLeft - marginRight,
    height: pageHeight - marginTop - marginBottom
  };
}

/** Answers whether the text still has room between them. */
export function setMargins(editor: DocxEditorRef, margins: Margins): boolean {
  const view = editor.getEditorRef()!.getView()!;
  const { pageWidth, pageHeight } = sectionAt(editor, view.state);
  if (pageWidth - margins.marginLeft - margins.marginRight < leastRoom) return false;
  if (pageHeight - margins.marginTop - margins.marginBottom < leastRoom) return false;

  const end = sectionEnd(view.state);
  const { tr } = view.state;
  if (end) tr.setNodeAttribute(end.at, '_sectionProperties', { ...end.section, ...margins });
  else tr.step(new LastMarginsStep(marginsAt(editor, view.state), margins));
  view.dispatch(tr);
  return true;
}
