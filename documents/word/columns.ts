const columns = /<w:cols\b[^>]*?(?:\/>|>[\s\S]*?<\/w:cols>)/g;

/**
 * Several columns above or below other text on the same page: the editor's library puts all into the first column, and
 * what comes next over it.
 */
export const mixesColumns = (xml: string) =>
  /<w:type\b[^>]*"continuous"/.test(xml) && /<w:cols\b[^>]* w:num="(?!1")/.test(xml);

export const inOneColumn = (xml: string) => (mixesColumns(xml) ? xml.replace(columns, '') : xml);
