import { createHash, randomUUID } from 'node:crypto';
import PostalMime, { addressParser, type Attachment, type Email } from 'postal-mime';
import { parseEmailContent } from '#domain/mail-body.ts';
import { decodeSigns } from '#domain/mail-text.ts';
import { foldText } from '#domain/search-text.ts';

/** A file in a message. */
export type MailFile = {
  /** Where it stands: "#2" counts the files of a whole message, "1.2" is a part as the server numbers them. */
  part: string;
  filename: string;
  mimeType: string;
  size: number;
  contentId: string;
  isInline: boolean;
};

export type ParsedMail = {
  /** By this a message is known again, wherever it lies. */
  identity: string;
  messageId: string;
  /** Message-IDs that say to which thread it belongs, its own first and its parent next. */
  threadIds: string[];
  from: { email: string; name: string };
  /** The addresses that want the answer, divided by commas. */
  replyTo: string;
  to: { email: string; name: string }[];
  cc: { email: string; name: string }[];
  subject: string;
  /** Empty where the message names no day that there is. */
  sentAt: string;
  html: string;
  text: string;
  preview: string;
  searchText: string;
  /** The receiving server says that the sender's domain knows nothing of this message. */
  isForged: boolean;
  /** A rule has sent it: no rule forwards it again. */
  isForwardedByRule: boolean;
  files: MailFile[];
  /** Nobody knows what it says, such as one of parts within parts without an end. */
  isUnreadable: boolean;
};

export type MailSource = { source: Uint8Array; size: number };

/** Longer texts are cut: nobody reads them here to the end, and each list of search words would grow with them. */
const longestBody = 1_000_000;
const searchedLength = 20_000;

/** Several at once, since one alone takes longer to be sent to another thread than to be read there. */
export const parseMails = (mails: MailSource[]) => Promise.all(mails.map(parseMail));

/** Reads a message, or its beginning. One that can't be read is known by its head, and must not stop its mailbox. */
export async function parseMail({ source, size }: MailSource): Promise<ParsedMail> {
  const parsed = await PostalMime.parse(source, { forceRfc822Attachments: true }).catch(() => undefined);
  const mail: Partial<Email> = parsed ?? {};
  const [from = { email: '', name: '' }] = peopleIn(source, 'from');
  const subject = headerText(source, 'subject');
  const read = isOfRegion(source) ? asOfRegion : (words: string) => words;
  const html = read((mail.html ?? '').slice(0, longestBody));
  // Some programs write a text of blanks beside their HTML.
  const text = mail.text?.trim() ? read(mail.text.slice(0, longestBody)) : '';
  const shown = parseEmailContent(html, text);
  const plain = shown.text || textOf(shown.html || html);
  const readName = hasRawNames(source) ? asOfRegion : (name: string) => name;
  const files = [...filesIn(mail), ...(await shownFilesIn(source)).map(toShownFile)]
    .slice(0, mostFiles)
    .map((file) => ({ ...file, filename: readName(file.filename) }));
  const to = peopleIn(source, 'to');
  const cc = peopleIn(source, 'cc');
  return {
    identity: identityOf(source, size),
    messageId: idsIn(mail.messageId)[0] ?? '',
    threadIds: [
      ...new Set([
        ...idsIn(mail.messageId),
        ...idsIn(mail.inReplyTo),
        ...idsIn(mail.references).reverse().slice(0, 50)
      ])
    ],
    from,
    replyTo: peopleIn(source, 'reply-to')
      .map(({ email }) => email)
      .join(', '),
    to,
    cc,
    subject,
    sentAt: readDate(rawHeaders(source, 'date')[0]),
    html,
    text,
    preview: beginningOf(plain),
    searchText: foldText(
      [
        subject,
        ...[from, ...to, ...cc].flatMap(({ name, email }) => [name, email]),
        ...files.map(({ filename }) => filename),
        plain.slice(0, searchedLength)
      ].join(' ')
    ),
    isForged: isForged(source),
    isForwardedByRule: rawHeaders(source, ruleHeader).length > 0,
    files,
    isUnreadable: !parsed
  };
}

/** Some programs write the names of zones that only their own region knows. */
const zones: Record<string, string> = {
  CET: '+0100',
  MET: '+0100',
  MEZ: '+0100',
  CEST: '+0200',
  MEST: '+0200',
  MESZ: '+0200',
  EET: '+0200',
  EEST: '+0300',
  MSK: '+0300'
};
function readDate(text = '') {
  // What stands in brackets is a remark.
  const written = text.replace(/\(.*/, '').slice(0, 100);
  // 05.01. may be a day in May, too: the day of arrival is nearer.
  if (/^\D*\d{1,2}[./-]\d{1,2}[./-]/.test(written)) return '';
  const date = Date.parse(written.replace(/\b[A-Z]{3,4}\b/g, (name) => zones[name] ?? name));
  return Number.isNaN(date) ? '' : new Date(date).toISOString();
}

/** Old programs here write raw letters of the region's code page, and no word on that. The parser takes them for Western ones. */
function isOfRegion(source: Uint8Array) {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(source, { stream: true });
    return false;
  } catch {
    return !/charset\s*=\s*"?(?!us-ascii)[\w-]/i.test(Buffer.from(source).toString('latin1'));
  }
}
const lettersIn = (charset: string) => [
  ...new TextDecoder(charset).decode(Uint8Array.from({ length: 128 }, (_, place) => 128 + place))
];
const regionLetters = lettersIn('windows-1250');
const ofRegion = new Map(lettersIn('windows-1252').map((letter, place) => [letter, regionLetters[place]!]));
const asOfRegion = (text: string) => text.replace(/[^\0-\x7f]/g, (letter) => ofRegion.get(letter) ?? letter);

/** The same goes for raw names of files, in a message whose texts say what they are written in. */
function hasRawNames(source: Uint8Array) {
  const names = Buffer.from(source)
    .toString('latin1')
    .match(/name="?[^"\r\n]{0,200}[\x80-\xff][^"\r\n]{0,200}/gi);
  return names?.some((name) => Buffer.from(name, 'latin1').toString().includes('\ufffd')) ?? false;
}

/** The name of a file from the head of its part, written in raw letters. */
export function rawNameIn(head: Buffer = Buffer.alloc(0)) {
  const [, name = ''] = /name="?([^"\r\n]*[\x80-\xff][^"\r\n]*)/i.exec(head.toString('latin1')) ?? [];
  return attachmentName(decode({ charset: 'utf-8', bytes: Buffer.from(name, 'latin1') }));
}

/** For a message that keeps its reader busy for ever. */
export const parseHead = async ({ source, size }: MailSource): Promise<ParsedMail> => ({
  ...(await parseMail({ source: Buffer.from(headOf(source), 'latin1'), size })),
  isUnreadable: true
});

/** Stands in what a rule has forwarded. */
export const ruleHeader = 'x-forwarded-by-rule';

/** The lines of a message's head that tell whether it is known. */
export const identifyingHeaders = ['message-id', 'date', 'from', 'subject'];

/**
 * Not the Message-ID alone: a stranger may write a known one into his mail, which would then never be seen. Scanners give
 * none, and two scans in a second.
 */
export function identityOf(head: Uint8Array, size: number) {
  const [messageId, ...others] = identifyingHeaders.map((key) => rawHeaders(head, key)[0]?.trim() ?? '');
  return createHash('sha256')
    .update(JSON.stringify([messageId || size, ...others]))
    .digest('base64url');
}

/** The message under another Message-ID, as some servers give it their own when they send it. */
export function withMessageId(source: Buffer, messageId: string) {
  const text = source.toString('latin1');
  const end = text.indexOf('\r\n\r\n');
  const head = text
    .slice(0, end)
    .replace(/^(message-id:).*(?:\r\n[ \t].*)*/im, () => `Message-ID: ${messageId}`);
  return Buffer.concat([Buffer.from(head, 'latin1'), source.subarray(end)]);
}

const longestHead = 2 ** 20;

/** A message as it may go to others: whom a hidden copy went to is for its sender alone. All else stays as it was. */
export async function* withoutHidden(source: AsyncIterable<Uint8Array>) {
  let head: string | undefined = '';
  for await (const piece of source) {
    if (head === undefined) yield piece;
    else {
      head += Buffer.from(piece).toString('latin1');
      if (head.length < longestHead && !/(^|\n)\r?\n/.test(head)) continue;
      yield withoutBcc(head);
      head = undefined;
    }
  }
  if (head) yield withoutBcc(head);
}

function withoutBcc(text: string) {
  const end = /(^|\n)\r?\n/.exec(text)?.index ?? text.length;
  const head = text
    .slice(0, end + 1)
    .replace(/(?<![^\n])(resent-)?bcc[ \t]*:[^\n]*(\n[ \t][^\n]*)*(\n|$)/gi, '');
  return Buffer.from(head + text.slice(end + 1), 'latin1');
}

/** The content of one file of a message that is all there. */
export async function readMailFile({ source, part }: { source: Uint8Array; part: string }) {
  const files = part.startsWith(shownPart)
    ? await shownFilesIn(source)
    : (await PostalMime.parse(source, { forceRfc822Attachments: true })).attachments;
  const file = files[Number(/\d+$/.exec(part)?.[0])];
  return file && bytesOf(file);
}

const shownPart = '#shown';
const toShownFile = (file: Attachment, place: number) => ({
  ...toFile(file, place),
  part: `${shownPart}${place}`
});

/**
 * Texts that have a name, and are sent to be read in the message. The parser knows them only as a part of its text, but
 * somebody may want to save them.
 */
async function shownFilesIn(source: Uint8Array) {
  const text = Buffer.from(source).toString('latin1');
  const description = randomUUID();
  const asFiles = text.replace(/^--.*\r?\n(?:[\w-]+:.*\r?\n(?:[ \t].*\r?\n)*)+/gm, (head) =>
    /^content-type:\s*text\/(plain|html)\b/im.test(head) && /name/i.test(head)
      ? head.replace(
          /^content-disposition:\s*inline\b/im,
          `Content-Description: ${description}\r\nContent-Disposition: attachment`
        )
      : head
  );
  if (asFiles === text) return [];
  const mail = await PostalMime.parse(Buffer.from(asFiles, 'latin1'), { forceRfc822Attachments: true }).catch(
    () => undefined
  );
  return (mail?.attachments ?? []).filter((file) => file.description === description && file.filename);
}

/** A message can consist of thousands, each of nothing. */
export const mostFiles = 300;

/** The addresses of all pictures that a message shows, as its reader's page finds them. */
export function picturesIn({ body_html, body_text }: { body_html: string; body_text: string }) {
  const tags = parseEmailContent(body_html, body_text).html.match(/<img\b[^<>]*>/gi) ?? [];
  return tags.flatMap((tag) => {
    const [, double, single, bare] = /\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i.exec(tag) ?? [];
    const written = double ?? single ?? bare;
    return written ? [textOf(written).trim()] : [];
  });
}

/** Parts that mail servers write for each other. */
const technical = ['message/delivery-status', 'message/disposition-notification', 'text/rfc822-headers'];
const usualNames: Record<string, string> = { 'text/calendar': 'invite.ics', 'message/rfc822': 'message.eml' };

function filesIn({ attachments = [] }: Partial<Email>) {
  const files = attachments
    .map(toFile)
    .filter(({ filename, mimeType }) => filename || !technical.includes(mimeType));
  // An invitation comes as a part of the text and as a file: it is one.
  const isWritten = ({ filename }: MailFile) => filename.toLowerCase().endsWith('.ics');
  const shown = files.some(isWritten)
    ? files.filter((file) => isWritten(file) || file.mimeType !== 'text/calendar')
    : files;
  return shown
    .slice(0, mostFiles)
    .map((file) => ({ ...file, filename: file.filename || (usualNames[file.mimeType] ?? '') }));
}

const bytesOf = ({ content }: Attachment) =>
  typeof content === 'string' ? new TextEncoder().encode(content) : new Uint8Array(content);

const toFile = (file: Attachment, place: number): MailFile => ({
  part: `#${place}`,
  filename: attachmentName(file.filename ?? ''),
  mimeType: file.mimeType.toLowerCase(),
  size: bytesOf(file).length,
  contentId: (file.contentId ?? '').replace(/^<|>$/g, ''),
  isInline: Boolean(file.related)
});

/** Senders choose these names: no folders, no signs that turn the reading order or end a line, and a length that fits. */
export function attachmentName(name: string) {
  const cleaned = name
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .replace(/^.*[\\/]/, '')
    .trim()
    .replace(/^\.+$/, '');
  if (cleaned.length <= 200) return cleaned;
  const ending = /\.[^.]{1,10}$/.exec(cleaned)?.[0] ?? '';
  return cleaned.slice(0, 200 - ending.length) + ending;
}

const idsIn = (text = '') => text.slice(0, 20_000).match(/<[^<>\s]{1,500}>/g) ?? [];

/** As much of a text as lists show. */
export const beginningOf = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, 220);

/** Words of HTML, for previews and the search. Only an approximation: what is shown is cleaned by the page. */
export const textOf = (html: string) =>
  decodeSigns(
    html
      .slice(0, 200_000)
      // A tag ends at the next one's beginning, or a stranger's row of them would be read again from each.
      .replace(/<(style|script|title)\b[^<>]*>[\s\S]*?(<\/\1>|$)/gi, ' ')
      .replace(/<[^<>]*>/g, ' ')
  );

function peopleIn(source: Uint8Array, key: string) {
  // Names are decoded after the addresses were told apart: one can hold a comma, or what looks like an address.
  const people = addressParser(piecesOf(source, key).map(toWord).join(''), { flatten: true });
  return people.slice(0, 500).flatMap((person) => {
    if (!('address' in person) || !person.address) return [];
    const email = person.address.replace(ownWord, (word, code: string) => {
      const letters = Buffer.from(code, 'base64').toString();
      return /^[^\0-\x7f]+$/.test(letters) ? letters : word;
    });
    return [{ email: email.slice(0, 320), name: person.name.slice(0, 300).trim() }];
  });
}

const headOf = (source: Uint8Array) => {
  const text = Buffer.from(source.buffer, source.byteOffset, Math.min(source.length, 256 * 1024)).toString(
    'latin1'
  );
  const end = /\r?\n\r?\n/.exec(text);
  return end ? text.slice(0, end.index) : text;
};

const rawHeaders = (source: Uint8Array, key: string) =>
  [...headOf(source).matchAll(new RegExp(`^${key}:(.*(?:\\r?\\n[ \\t].*)*)`, 'gim'))].map(([, line]) =>
    line!.replace(/\r?\n/g, '')
  );

/**
 * The result of the server that has received the message stands on top; those below it, anybody can have written. A mail
 * list or a relay may have broken a signature without any bad intent, so only a plain "fail" counts.
 */
const isForged = (source: Uint8Array) =>
  /\bdmarc\s*=\s*fail\b/i.test(rawHeaders(source, 'authentication-results')[0] ?? '');

type Piece = { charset: string; isRaw: boolean; bytes: Buffer };

/** Raw letters of the region's code page stay what they are, and so does one that is split over two encoded words. */
function piecesOf(source: Uint8Array, key: string) {
  const line = rawHeaders(source, key)[0] ?? '';
  const pieces: (Omit<Piece, 'bytes'> & { parts: Buffer[] })[] = [];
  const words = line
    .slice(0, 100_000)
    .replace(/\?=\s+=\?/g, '?==?')
    // A charset has a short name, else each "=?" would be looked for to the end of the line.
    .matchAll(/=\?([^?*]{1,60})(?:\*[^?]{0,60})?\?([bq])\?([^?]*)\?=|((?:(?!=\?)[\s\S])+|=\?)/gi);
  for (const [, charset = 'utf-8', kind, word = '', raw] of words) {
    const isRaw = raw !== undefined;
    const part = isRaw ? Buffer.from(raw, 'latin1') : decodeWord(kind!, word);
    const last = pieces.at(-1);
    if (last && last.charset === charset && last.isRaw === isRaw) last.parts.push(part);
    else pieces.push({ charset, isRaw, parts: [part] });
  }
  return pieces.map(({ parts, ...piece }): Piece => ({ ...piece, bytes: Buffer.concat(parts) }));
}

const decodeWord = (kind: string, word: string) =>
  kind.toLowerCase() === 'b'
    ? Buffer.from(word, 'base64')
    : Buffer.from(
        word
          .replaceAll('_', ' ')
          .replace(/=([\da-f]{2})/gi, (_sign, code: string) => String.fromCharCode(parseInt(code, 16))),
        'latin1'
      );

const headerText = (source: Uint8Array, key: string) =>
  piecesOf(source, key)
    .map(decode)
    .join('')
    .replace(/\p{Cc}/gu, ' ')
    .trim();

/** For the parser of addresses, which knows encoded words but no raw letters. */
const toWord = (piece: Piece) =>
  // Blanks between two encoded words would be lost.
  piece.isRaw
    ? decode(piece).replace(/[^\0-\x7f]+(?:\s+[^\0-\x7f]+)*/g, encodeWord)
    : encodeWord(decode(piece));
/** Addresses have letters of their own, too, such as пошта@фирма.срб. */
const ownWord = /=\?utf-8\?B\?([\w+/=]+)\?=/g;
const encodeWord = (text: string) => `=?utf-8?B?${Buffer.from(text).toString('base64')}?=`;

function decode({ charset, bytes }: Pick<Piece, 'charset' | 'bytes'>) {
  try {
    return new TextDecoder(charset, { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1250').decode(bytes);
  }
}
