import { foldText } from '#domain/search-text.ts';
import type { Database } from './database.ts';

/** More rows than this are no longer picked out one by one: whoever reads them in order soon has enough. */
const few = 3000;

/** What of a row is found: its folded text, and the columns that it is made of. */
const searchText = { columns: 'search_text', textOf: (row: string) => `${row}.search_text` };

/** SQL of a step that indexes the words in a table's rows. Searches then don't read the rows of others. */
export const indexWords = (table: string, { columns, textOf } = searchText) => `
  CREATE VIRTUAL TABLE ${table}_words USING fts5 (text, content = '', contentless_delete = 1, tokenize = 'trigram');
  INSERT INTO ${table}_words (rowid, text) SELECT rowid, ${textOf(table)} FROM ${table};
  CREATE TRIGGER ${table}_words_added AFTER INSERT ON ${table} BEGIN
    INSERT INTO ${table}_words (rowid, text) VALUES (new.rowid, ${textOf('new')});
  END;
  CREATE TRIGGER ${table}_words_deleted AFTER DELETE ON ${table} BEGIN
    DELETE FROM ${table}_words WHERE rowid = old.rowid;
  END;
  CREATE TRIGGER ${table}_words_changed AFTER UPDATE OF ${columns} ON ${table}
  WHEN ${textOf('old')} <> ${textOf('new')} BEGIN
    DELETE FROM ${table}_words WHERE rowid = old.rowid;
    INSERT INTO ${table}_words (rowid, text) VALUES (new.rowid, ${textOf('new')});
  END;`;

/**
 * The rows in which all words of a text may stand, as a list in JSON: `.add('rowid IN (SELECT value FROM json_each(?))', …)`.
 * Nothing where the index can't narrow the search. The words themselves are still to be compared.
 */
export function rowsWithWords(db: Database, table: string, text = '') {
  // The index knows every three letters that follow each other.
  const words = foldText(text)
    .split(' ')
    .filter((word) => word.length > 2);
  if (words.length === 0) return;
  const rows = db.all<{ rowid: number }>(
    `SELECT rowid FROM ${table}_words WHERE ${table}_words MATCH :words LIMIT ${few}`,
    { words: words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' AND ') }
  );
  if (rows.length < few) return JSON.stringify(rows.map(({ rowid }) => rowid));
}
