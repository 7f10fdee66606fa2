import { randomUUID } from 'node:crypto';
import {
  ImapFlow,
  type AuthOptions,
  type FetchOptions,
  type FetchQueryObject,
  type ListResponse,
  type MessageStructureObject
} from 'imapflow';
import type { MailServer } from '#contract/email-inboxes.ts';
import type { Service } from '../core/service.ts';
import { SignInRefused, type Mailbox, type OpenFolder, type RemoteFolder } from './mailbox.ts';
import {
  attachmentName,
  identifyingHeaders,
  identityOf,
  mostFiles,
  rawNameIn,
  type MailFile
} from './parse-mail.ts';
import { findWayTo, insideOr } from './server-way.ts';

const kinds: Record<string, RemoteFolder['kind']> = {
  '\\Inbox': 'inbox',
  '\\Drafts': 'drafts',
  '\\Sent': 'sent',
  '\\Archive': 'archive',
  '\\All': 'archive',
  '\\Junk': 'junk',
  '\\Trash': 'trash'
};

const megabyte = 1024 ** 2;
/**
 * What a server may send at once. Only short messages are fetched whole, and files in pieces; the longest line holds the
 * numbers of all messages in a folder.
 */
const limits = {
  maxLiteralSize: 4 * megabyte,
  maxLineLength: 8 * megabyte,
  maxResponseSize: 16 * megabyte
};
/** Of larger folders the newest messages are kept here. */
const mostMessages = 500_000;
const mostFolders = 1000;
/** As it travels, in base64. No server takes larger messages. */
const largestFile = 200 * megabyte;

const byUid = { uid: true };

/** Some servers search for a while; what they bring comes with so many bytes a second at least. */
const patience = 120_000;
const slowest = 10_000;

/** What a command brings is held in memory: a server that goes on and on, or only drips, loses its line. */
function watch(client: ImapFlow, mostBytes: number, longest = patience) {
  const before = client.stats().received;
  const since = Date.now();
  const timer = setInterval(() => {
    const received = client.stats().received - before;
    if (received <= mostBytes && Date.now() - since < longest + (received / slowest) * 1000) return;
    clearInterval(timer);
    client.close();
  }, 50);
  return () => clearInterval(timer);
}

async function within<Result>(
  client: ImapFlow,
  mostBytes: number,
  command: () => Promise<Result>,
  longest?: number
) {
  const done = watch(client, mostBytes, longest);
  return command().finally(done);
}

async function* readPart(client: ImapFlow, uid: number, part: string) {
  const done = watch(client, largestFile);
  try {
    const { content } = await client.download(String(uid), part, byUid);
    if (!content) throw new Error(`Message ${uid} has no part ${part} any more`);
    yield* content as AsyncIterable<Uint8Array>;
  } finally {
    done();
  }
}

/** `categories` narrows Gmail's inbox to these. */
export async function openImap(
  service: Pick<Service, 'port'>,
  server: MailServer,
  auth: AuthOptions,
  { categories = [] }: { categories?: string[] } = {}
): Promise<Mailbox> {
  const lookup = findWayTo(service, server);
  const client = new ImapFlow({
    host: server.host,
    port: server.port,
    secure: server.security === 'tls',
    ...(server.security === 'starttls' && { doSTARTTLS: true }),
    auth,
    tls: { lookup },
    ...limits,
    logger: false,
    disableAutoIdle: true,
    connectionTimeout: 15_000,
    greetingTimeout: 15_000,
    socketTimeout: 120_000
  });
  // Without a listener a line that breaks would end the service. Whoever waits for an answer hears of it anyway.
  client.on('error', () => {});
  try {
    // Somebody may be waiting for it.
    await within(client, megabyte, () => client.connect(), 45_000);
  } catch (error) {
    client.close();
    if ((error as { authenticationFailed?: boolean }).authenticationFailed)
      throw new SignInRefused(`${server.host} refuses the sign-in`, { cause: error });
    throw insideOr(error);
  }

  return {
    async folders() {
      const folders = await within(client, 4 * megabyte, () => client.list());
      return folders
        .filter(({ flags }) => !flags.has('\\Noselect'))
        .slice(0, mostFolders)
        .map(toFolder);
    },
    async in(path, work) {
      const lock = await within(client, megabyte, () => client.getMailboxLock(path));
      try {
        // Only another folder is opened anew, and news of this one come with the next command.
        await within(client, megabyte, () => client.noop());
        return await work(openFolder(client, path, categories));
      } finally {
        lock.release();
      }
    },
    isOpen: async () => client.usable,
    close: () => client.close()
  };
}

const toFolder = ({ path, name, specialUse }: ListResponse): RemoteFolder => ({
  path,
  name,
  kind: path.toUpperCase() === 'INBOX' ? 'inbox' : (kinds[specialUse ?? ''] ?? 'other')
});

function openFolder(client: ImapFlow, path: string, categories: string[]): OpenFolder {
  const { uidValidity, highestModseq, exists } = client.mailbox || {
    uidValidity: '',
    highestModseq: undefined,
    exists: 0
  };
  const wanted = {
    ...(path.toUpperCase() === 'INBOX' &&
      categories.length > 0 && { gmraw: categories.map((name) => `category:${name}`).join(' OR ') }),
    ...(exists > mostMessages && { seq: `${exists - mostMessages + 1}:*` })
  };
  const fetchAll = (range: string, query: FetchQueryObject, options?: FetchOptions) =>
    within(client, 32 * megabyte, () => client.fetchAll(range, query, options));
  return {
    validity: String(uidValidity),
    modseq: String(highestModseq ?? ''),
    count: exists,
    async list() {
      const found = await within(client, 2 * limits.maxLineLength, () => client.search(wanted, byUid));
      // As if the folder were empty, which would delete its messages here.
      if (!found) throw new Error(`The server doesn't say what lies in ${path}`);
      return found.slice(-mostMessages);
    },

    async heads(uids) {
      const found = await fetchAll(
        uids.join(),
        {
          uid: true,
          flags: true,
          size: true,
          internalDate: true,
          bodyStructure: true,
          headers: identifyingHeaders
        },
        byUid
      );
      const heads = found.map(({ uid, flags, size = 0, internalDate, bodyStructure, headers }) => ({
        uid,
        isRead: flags?.has('\\Seen') ?? false,
        size,
        arrivedAt: new Date(internalDate ?? Date.now()).toISOString(),
        files: bodyStructure ? filesIn(bodyStructure).slice(0, mostFiles) : [],
        hasTextBehindFile: bodyStructure && hasTextBehindFile(bodyStructure) && !hasShortText(bodyStructure),
        identity: identityOf(headers ?? Buffer.alloc(0), size)
      }));
      await within(client, 32 * megabyte, async () => {
        for (const { uid, files } of heads) await readLostNames(client, uid, files);
      });
      return heads;
    },

    async sources(uids, maxLength) {
      const sources = new Map<number, Uint8Array>();
      if (uids.length === 0) return sources;
      if (!maxLength) {
        const found = await fetchAll(uids.join(), { uid: true, source: true }, byUid);
        for (const { uid, source } of found) if (source) sources.set(uid, source);
        return sources;
      }
      await within(client, 32 * megabyte, async () => {
        // One by one: some servers cut off only the first message of a command.
        for (const uid of uids) {
          const found = await client.fetchOne(
            String(uid),
            { source: { maxLength }, bodyStructure: true },
            byUid
          );
          if (!found || !found.source) continue;
          const { source, bodyStructure: structure } = found;
          const canSkip = structure && hasTextBehindFile(structure) && hasShortText(structure);
          sources.set(uid, canSkip ? await skipFiles(client, uid, structure, source) : source);
        }
      });
      return sources;
    },

    async marks(since) {
      const found = await fetchAll(
        '1:*',
        { uid: true, flags: true },
        since && highestModseq ? { changedSince: BigInt(since) } : {}
      );
      return found.map(({ uid, flags }) => ({ uid, isRead: flags?.has('\\Seen') ?? false }));
    },

    async setRead(uid, isRead) {
      const deed = isRead ? 'messageFlagsAdd' : 'messageFlagsRemove';
      await within(client, megabyte, () => client[deed](String(uid), ['\\Seen'], byUid));
    },
    async move(uids, target) {
      await within(client, megabyte, () => client.messageMove(uids.join(), target, byUid));
    },
    file: async (uid, part) => readPart(client, uid, part),
    async has(messageId) {
      const found = await within(client, megabyte, () =>
        client.search({ header: { 'message-id': messageId } }, byUid)
      );
      return Boolean(found && found.length > 0);
    },
    async add(source) {
      await within(
        client,
        megabyte,
        () => client.append(path, Buffer.from(source), ['\\Seen']),
        patience + (source.length / slowest) * 1000
      );
    }
  };
}

/** A name in the region's code page doesn't outlive the structure's way here, so it is read where it stands. */
async function readLostNames(client: ImapFlow, uid: number, files: MailFile[]) {
  const lost = files.filter(({ filename }) => filename.includes('\ufffd'));
  if (lost.length === 0) return;
  const heads = lost.map(({ part }) => `${part}.mime`);
  const found = await client.fetchOne(String(uid), { bodyParts: heads }, byUid);
  if (!found || !found.bodyParts) return;
  for (const file of lost)
    file.filename = rawNameIn(found.bodyParts.get(`${file.part}.mime`)) || file.filename;
}

const fileNameOf = ({ dispositionParameters, parameters }: MessageStructureObject) =>
  attachmentName(dispositionParameters?.filename ?? parameters?.name ?? '');
const isText = (node: MessageStructureObject) =>
  /^text\/(plain|html)$/.test(node.type) && node.disposition !== 'attachment' && !fileNameOf(node);

const partsIn = (node: MessageStructureObject): MessageStructureObject[] =>
  node.childNodes && !node.type.startsWith('message/') ? node.childNodes.flatMap(partsIn) : [node];
function hasTextBehindFile(node: MessageStructureObject) {
  const parts = partsIn(node);
  return parts.findLastIndex(isText) > parts.findIndex((part) => !isText(part)) && !parts.every(isText);
}

/** Phones put words below their photos. So much text is fetched without what stands before it. */
const hasShortText = (node: MessageStructureObject) =>
  partsIn(node)
    .filter(isText)
    .reduce((sum, { size = 0 }) => sum + size, 0) <=
  megabyte / 4;

/** The message with all its words, and each of its files empty. */
async function skipFiles(client: ImapFlow, uid: number, structure: MessageStructureObject, source: Buffer) {
  const texts = partsIn(structure).filter(isText);
  const found = await client.fetchOne(
    String(uid),
    { bodyParts: texts.flatMap(({ part }) => [`${part}.mime`, part!]) },
    byUid
  );
  if (!found || !found.bodyParts) return source;
  const { bodyParts } = found;
  const read = (part: string) => bodyParts.get(part)?.toString('latin1') ?? '';
  const write = (node: MessageStructureObject): string => {
    if (node.childNodes && !node.type.startsWith('message/')) {
      const boundary = randomUUID();
      const parts = node.childNodes.map((child) => `--${boundary}\r\n${write(child)}\r\n`);
      return `Content-Type: ${node.type}; boundary="${boundary}"\r\n\r\n${parts.join('')}--${boundary}--\r\n`;
    }
    if (!isText(node)) return 'Content-Type: application/octet-stream; name="file"\r\n\r\n';
    return `${read(`${node.part}.mime`).trimEnd()}\r\n\r\n${read(node.part!)}`;
  };
  const head = source
    .toString('latin1')
    .split(/\r?\n\r?\n/, 1)[0]!
    .replace(/^content-(type|transfer-encoding):.*(?:\r?\n[ \t].*)*\r?\n?/gim, '')
    .trimEnd();
  return Buffer.from(`${head}\r\n${write(structure)}`, 'latin1');
}

/** The files of a message as the server describes it; texts and the parts around them are none. */
function filesIn(node: MessageStructureObject, isRelated = false): MailFile[] {
  if (node.childNodes && !node.type.startsWith('message/')) {
    return node.childNodes.flatMap((child) => filesIn(child, node.type === 'multipart/related'));
  }
  if (isText(node) || !node.part) return [];
  const contentId = (node.id ?? '').replace(/^<|>$/g, '');
  return [
    {
      part: node.part,
      filename: fileNameOf(node),
      mimeType: node.type,
      // In base64 a file is a third longer.
      size: Math.round((node.size ?? 0) * (node.encoding === 'base64' ? 0.73 : 1)),
      contentId,
      isInline: isRelated && Boolean(contentId) && node.disposition !== 'attachment'
    }
  ];
}
