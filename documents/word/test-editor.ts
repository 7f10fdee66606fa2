import { parseDocx, repackDocx } from '@eigenpal/docx-editor-core/headless';
import { fromProseDoc, toProseDoc } from '@eigenpal/docx-editor-core/prosemirror/conversion';
import { strToU8, zipSync } from 'fflate';
import { EditorState } from 'prosemirror-state';
import { prepareWord, saveWord } from './word-package.ts';

export const office = 'http://schemas.openxmlformats.org';
const relation = `${office}/officeDocument/2006/relationships`;
/** A Word file with this text. It has a chart, two comments and a style for tables. */
export const fileWith = (body: string) =>
  zipSync(
    Object.fromEntries(
      Object.entries({
        '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
        '_rels/.rels': `<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="rId1" Type="${relation}/officeDocument" Target="word/document.xml"/></Relationships>`,
        'word/_rels/document.xml.rels': `<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="rId5" Type="${relation}/chart" Target="charts/chart1.xml"/><Relationship Id="rId6" Type="${relation}/styles" Target="styles.xml"/></Relationships>`,
        'word/styles.xml': `<w:styles xmlns:w="${office}/wordprocessingml/2006/main"><w:style w:type="table" w:styleId="Cenovnik"><w:name w:val="Cenovnik"/><w:tblStylePr w:type="firstRow"><w:rPr><w:b/></w:rPr></w:tblStylePr></w:style></w:styles>`,
        'word/charts/chart1.xml': '<chart/>',
        'word/comments.xml':
          '<w:comments><w:comment w:id="4"><w:p><w:r><w:t>Preskupo!</w:t></w:r></w:p></w:comment><w:comment w:id="5"><w:p><w:r><w:t>I kasno.</w:t></w:r></w:p></w:comment></w:comments>',
        'word/document.xml': `<w:document xmlns:w="${office}/wordprocessingml/2006/main" xmlns:r="${relation}" xmlns:wp="${office}/drawingml/2006/wordprocessingDrawing" xmlns:a="${office}/drawingml/2006/main" xmlns:c="${office}/drawingml/2006/chart"><w:body>${body}</w:body></w:document>`
      }).map(([name, text]) => [name, strToU8(text)])
    )
  );

/** The file as the page opens it; `save` answers it with the edits that led to another state. */
export async function openInEditor(docx: Uint8Array) {
  const { original, shown } = prepareWord(docx);
  const file = await parseDocx(shown.slice().buffer);
  const state = EditorState.create({ doc: toProseDoc(file, { styles: file.package.styles }) });
  const write = async ({ doc }: { doc: EditorState['doc'] }) =>
    new Uint8Array(await repackDocx(fromProseDoc(doc, file)));
  const opened = await write(state);
  const save = async (edited: { doc: EditorState['doc'] }) => saveWord(original, opened, await write(edited));
  return { original, opened, state, write, save };
}
