import { ImapFlow, type AuthOptions, type ListResponse, type MessageStructureObject } from 'imapflow';
import type { MailServer } from '#contract/email-inboxes.ts';
import { Refusal } from '../core/refusal.ts';
import { SignInRefused, type Mailbox, type OpenFolder, type RemoteFolder } from './mailbox.ts';
import { cleanName, identifyingHeaders, identityOf, type MailFile } from './parse-mail.ts';

/** Passwords and mail travel in the clear only where nobody is in between. */
export function refuseOpenLine({ host, security }: MailServer) {
  if (security !== 'none' || ['localhost', '127.0.0.1', '::1'].includes(host)) return;
  throw new Refusal(
    422,
    'MAIL_SECURITY_REQUIRED',
    'Without encryption only a server on this machine is used'
  );
}

const kinds: Record<string, RemoteFolder['kind']> = {
  '\\Inbox': 'inbox',
  '\\Drafts': 'drafts',
  '\\Sent': 'sent',
  '\\Archive': 'archive',
  '\\All': 'archive',
  '\\Junk': 'junk',
  '\\Trash': 'trash'
};

/** `categories` narrows Gmail's inbox to these. */
export async function connectImap(
  server: MailServer,
  auth: AuthOptions,
  { categories = [] }: { categories?: string[] } = {}
): Promise<Mailbox> {
  refuseOpenLine(server);
  const client = new ImapFlow({
    host: server.host,
    port: server.port,
    secure: server.security === 'tls',
    ...(server.security === 'starttls' && { doSTARTTLS: true }),
    auth,
    logger: false,
    disableAutoIdle: true,
    connectionTimeout: 15_000,
    greetingTimeout: 15_000,
    socketTimeout: 120_000
  });
  // Without a listener a line that breaks would end the service. Whoever waits for an answer hears of it anyway.
  client.on('error', () => {});
  try {
    await client.connect();
  } catch (error) {
    client.close();
    if ((error as { authenticationFailed?: boolean }).authenticationFailed)
      throw new SignInRefused(`${server.host} refuses the sign-in`, { cause: error });
    throw error;
  }

  return {
    async folders() {
      const folders = await client.list();
      return folders.filter(({ flags }) => !flags.has('\\Noselect')).map(toFolder);
    },
    async in(path, work) {
      const lock = await client.getMailboxLock(path);
      try {
        // Only another folder is opened anew, and news of this one come with the next command.
        await client.noop();
        return await work(openFolder(client, path, categories));
      } finally {
        lock.release();
      }
    },
    close: () => client.close()
  };
}

const toFolder = ({ path, name, specialUse }: ListResponse): RemoteFolder => ({
  path,
  name,
  kind: path.toUpperCase() === 'INBOX' ? 'inbox' : (kinds[specialUse ?? ''] ?? 'other')
});

const byUid = { uid: true };

function openFolder(client: ImapFlow, path: string, categories: string[]): OpenFolder {
  const { uidValidity, highestModseq, exists } = client.mailbox || {
    uidValidity: '',
    highestModseq: undefined,
    exists: 0
  };
  const wanted =
    path.toUpperCase() === 'INBOX' && categories.length > 0
      ? { gmraw: categories.map((name) => `category:${name}`).join(' OR ') }
      : { all: true };
  return {
    validity: String(uidValidity),
    modseq: String(highestModseq ?? ''),
    count: exists,
    list: async () => (await client.search(wanted, byUid)) || [],

    async heads(uids) {
      const found = await client.fetchAll(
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
      return found.map(({ uid, flags, size = 0, internalDate, bodyStructure, headers }) => ({
        uid,
        isRead: flags?.has('\\Seen') ?? false,
        size,
        arrivedAt: new Date(internalDate ?? Date.now()).toISOString(),
        files: bodyStructure ? filesIn(bodyStructure) : [],
        hasTextBehindFile: bodyStructure && hasTextBehindFile(bodyStructure),
        identity: identityOf(headers ?? Buffer.alloc(0), size)
      }));
    },

    async sources(uids, maxLength) {
      const sources = new Map<number, Uint8Array>();
      if (uids.length === 0) return sources;
      if (!maxLength) {
        const found = await client.fetchAll(uids.join(), { uid: true, source: true }, byUid);
        for (const { uid, source } of found) if (source) sources.set(uid, source);
        return sources;
      }
      // One by one: some servers cut off only the first message of a command.
      for (const uid of uids) {
        const found = await client.fetchOne(String(uid), { source: { maxLength } }, byUid);
        if (found && found.source) sources.set(uid, found.source);
      }
      return sources;
    },

    async marks(since) {
      const found = await client.fetchAll(
        '1:*',
        { uid: true, flags: true },
        since && highestModseq ? { changedSince: BigInt(since) } : {}
      );
      return found.map(({ uid, flags }) => ({ uid, isRead: flags?.has('\\Seen') ?? false }));
    },

    async setRead(uid, isRead) {
      await client[isRead ? 'messageFlagsAdd' : 'messageFlagsRemove'](String(uid), ['\\Seen'], byUid);
    },
    async move(uids, target) {
      await client.messageMove(uids.join(), target, byUid);
    },
    async file(uid, part) {
      const { content } = await client.download(String(uid), part, byUid);
      if (!content) throw new Error(`Message ${uid} has no part ${part} any more`);
      return content;
    },
    async has(messageId) {
      const found = await client.search({ header: { 'message-id': messageId } }, byUid);
      return Boolean(found && found.length > 0);
    },
    async add(source) {
      await client.append(path, Buffer.from(source), ['\\Seen']);
    }
  };
}

const fileNameOf = ({ dispositionParameters, parameters }: MessageStructureObject) =>
  cleanName(dispositionParameters?.filename ?? parameters?.name ?? '');
const isText = (node: MessageStructureObject) =>
  /^text\/(plain|html)$/.test(node.type) && node.disposition !== 'attachment' && !fileNameOf(node);

const partsIn = (node: MessageStructureObject): MessageStructureObject[] =>
  node.childNodes && !node.type.startsWith('message/') ? node.childNodes.flatMap(partsIn) : [node];
function hasTextBehindFile(node: MessageStructureObject) {
  const parts = partsIn(node);
  return parts.findLastIndex(isText) > parts.findIndex((part) => !isText(part)) && !parts.every(isText);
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
