import { strToU8, zipSync } from 'fflate';

export type BlankFile = 'docx' | 'xlsx' | 'pdf';

const office = 'http://schemas.openxmlformats.org';
const relations = `${office}/officeDocument/2006/relationships`;
const packageRelations = `${office}/package/2006/relationships`;
const officeType = 'application/vnd.openxmlformats-officedocument';

/** An office file is a package of such parts, listed by its content types. */
function packageOf(main: string, type: string, parts: Record<string, string>, otherTypes = '') {
  const files = {
    '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/${main}" ContentType="${officeType}.${type}.main+xml"/>${otherTypes}</Types>`,
    '_rels/.rels': `<Relationships xmlns="${packageRelations}"><Relationship Id="rId1" Type="${relations}/officeDocument" Target="${main}"/></Relationships>`,
    ...parts
  };
  const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
  return zipSync(
    Object.fromEntries(Object.entries(files).map(([name, content]) => [name, strToU8(head + content)]))
  );
}

/** Plain text, and headings in sizes that people expect. */
function wordStyles() {
  const headings = [
    ['Title', 'Title', 40],
    ['Heading1', 'heading 1', 32],
    ['Heading2', 'heading 2', 26],
    ['Heading3', 'heading 3', 22]
  ] as const;
  const plain =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>';
  return headings.reduce(
    (styles, [id, name, size]) =>
      `${styles}<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/><w:pPr><w:keepNext/><w:spacing w:before="240"/></w:pPr><w:rPr><w:b/><w:sz w:val="${size}"/></w:rPr></w:style>`,
    plain
  );
}

const makers: Record<BlankFile, () => Uint8Array> = {
  docx: () =>
    packageOf(
      'word/document.xml',
      'wordprocessingml.document',
      {
        'word/document.xml': `<w:document xmlns:w="${office}/wordprocessingml/2006/main"><w:body><w:p/><w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1134" w:header="709" w:footer="709" w:gutter="0"/></w:sectPr></w:body></w:document>`,
        'word/_rels/document.xml.rels': `<Relationships xmlns="${packageRelations}"><Relationship Id="rId1" Type="${relations}/styles" Target="styles.xml"/></Relationships>`,
        'word/styles.xml': `<w:styles xmlns:w="${office}/wordprocessingml/2006/main"><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Arial" w:hAnsi="Arial" w:cs="Arial"/><w:sz w:val="22"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120" w:line="264" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>${wordStyles()}</w:styles>`
      },
      `<Override PartName="/word/styles.xml" ContentType="${officeType}.wordprocessingml.styles+xml"/>`
    ),
  xlsx: () =>
    packageOf(
      'xl/workbook.xml',
      'spreadsheetml.sheet',
      {
        'xl/workbook.xml': `<workbook xmlns="${office}/spreadsheetml/2006/main" xmlns:r="${relations}"><sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>`,
        'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${packageRelations}"><Relationship Id="rId1" Type="${relations}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`,
        'xl/worksheets/sheet1.xml': `<worksheet xmlns="${office}/spreadsheetml/2006/main"><sheetData/></worksheet>`
      },
      `<Override PartName="/xl/worksheets/sheet1.xml" ContentType="${officeType}.spreadsheetml.worksheet+xml"/>`
    ),
  pdf: () => strToU8(blankPdf())
};

/** One empty page of A4. The table at its end says at which byte each object begins. */
function blankPdf() {
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595.28 841.89]/Resources<<>>>>'
  ];
  let text = '%PDF-1.7\n';
  const places = objects.map((object, index) => {
    const place = text.length;
    text += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const size = objects.length + 1;
  return `${text}xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF\n`;
}

/** A real file without content, for its editor to open. */
export const blankFile = (kind: BlankFile, name: string) =>
  new File([makers[kind]() as Uint8Array<ArrayBuffer>], `${name}.${kind}`);
