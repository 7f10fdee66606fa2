import { strFromU8, unzipSync } from 'fflate';
import { unpackParts } from '../pack-parts.ts';
import { ConversionFailure } from './conversion-failure.ts';

export type OfficeFamily = 'word' | 'sheet' | 'slides';
type Kind = { family: OfficeFamily; extension: string };

/** What tells the kinds apart: a part of the package, or a stream of the older container. */
const packageMarks: [RegExp, Kind][] = [
  [/^word\/document\.xml$/, { family: 'word', extension: 'docx' }],
  [/^xl\/workbook\.xml$/, { family: 'sheet', extension: 'xlsx' }],
  [/^ppt\/presentation\.xml$/, { family: 'slides', extension: 'pptx' }]
];
const streamMarks: [string, Kind][] = [
  ['WordDocument', { family: 'word', extension: 'doc' }],
  ['PowerPoint Document', { family: 'slides', extension: 'ppt' }],
  ['Workbook', { family: 'sheet', extension: 'xls' }],
  ['Book', { family: 'sheet', extension: 'xls' }]
];
const openDocuments: Record<string, Kind> = {
  text: { family: 'word', extension: 'odt' },
  spreadsheet: { family: 'sheet', extension: 'ods' },
  presentation: { family: 'slides', extension: 'odp' }
};

/** Tells by its content what an office file is; LibreOffice would make a PDF of any rubbish. */
export function recogniseOffice(file: Uint8Array): Kind | 'encrypted' | undefined {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  if (bytes.toString('latin1', 0, 5) === '{\\rtf') return { family: 'word', extension: 'rtf' };
  if (bytes.subarray(0, 4).toString('hex') === 'd0cf11e0') {
    const has = (stream: string) => bytes.includes(Buffer.from(`${stream}\0`, 'utf16le'));
    if (has('EncryptedPackage')) return 'encrypted';
    return streamMarks.find(([stream]) => has(stream))?.[1];
  }
  if (bytes.toString('latin1', 0, 2) !== 'PK') return;
  const openDocument = /^mimetypeapplication\/vnd\.oasis\.opendocument\.(text|spreadsheet|presentation)/.exec(
    bytes.toString('latin1', 30, 100)
  );
  return openDocument ? openDocuments[openDocument[1]!] : packageKind(bytes);
}

/**
 * Whether a file that LibreOffice couldn't open has a password. Beforehand that can't be known of all: workbooks are
 * locked with a password that every program knows when only their sheets are protected.
 */
export function hasPassword(file: Uint8Array): boolean {
  try {
    return isLocked(file);
  } catch {
    // A damaged file may end before it says so.
    return false;
  }
}

function isLocked(file: Uint8Array) {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  const startOf = (stream: string) => {
    // The container lists its streams by name, each with the sector where it begins.
    const entry = bytes.indexOf(Buffer.from(`${stream}\0`, 'utf16le'));
    const start =
      entry < 0 ? Infinity : (bytes.readUInt32LE(entry + 0x74) + 1) * 2 ** bytes.readUInt16LE(0x1e);
    return start + 32 < bytes.length ? start : undefined;
  };
  const [text, workbook] = [startOf('WordDocument'), startOf('Workbook')];
  if (text !== undefined) return (bytes.readUInt16LE(text + 10) & 0x0100) > 0;
  if (workbook !== undefined)
    return bytes.readUInt16LE(workbook + 4 + bytes.readUInt16LE(workbook + 2)) === 0x2f;
  const manifest = 'META-INF/manifest.xml';
  if (bytes.toString('latin1', 0, 2) === 'PK') {
    const parts = unpackParts(file, (name) => name === manifest);
    return strFromU8(parts[manifest] ?? new Uint8Array()).includes('encryption-data');
  }
  // The mark of locked slides, behind the length of its record.
  return bytes.includes(Buffer.from('14000000dfc4d1f3', 'hex'));
}

function packageKind(bytes: Uint8Array) {
  const names: string[] = [];
  try {
    unzipSync(bytes, {
      filter: ({ name }) => {
        names.push(name);
        return false;
      }
    });
  } catch {
    return;
  }
  return packageMarks.find(([part]) => names.some((name) => part.test(name)))?.[1];
}

export function requireKind(file: Uint8Array, family: OfficeFamily): Kind {
  const kind = recogniseOffice(file);
  if (kind === 'encrypted') {
    throw new ConversionFailure('OFFICE_ENCRYPTED', 'The document is protected by a password');
  }
  if (kind?.family !== family) {
    const code = family === 'sheet' ? 'XLSX_UNSUPPORTED_FILE' : 'OFFICE_UNSUPPORTED_FILE';
    throw new ConversionFailure(code, 'The file is damaged, or no such document');
  }
  return kind;
}
