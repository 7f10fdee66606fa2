import type { FastifyReply, FastifyRequest } from 'fastify';
import type { AssistantTool } from '#contract/assistants.ts';
import { drivePermission } from '#contract/drive.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import { writeAudit } from '../core/audit.ts';
import { serviceBase, type Call } from '../core/handle.ts';
import { keepPace } from '../core/keys.ts';
import { countProtocolCall, defineProtocol, deviceOf } from '../core/protocols.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { longestFileText } from '../drive/facts.ts';
import { findNode, findTarget, visitOf, whereIs, type Found, type Visit } from '../drive/nodes.ts';
import { findFiles } from '../drive/search.ts';
import { toNodeId } from '../drive/rights.ts';
import { readName, uploadInto } from '../drive/tree.ts';
import { originOf } from './clients.ts';
import { findConnection, type Connection } from './connections.ts';
import { describePortfolios } from './portfolios.ts';

type Folder = { id: number; mask: number };
type Visitor = {
  service: Service;
  connection: Connection;
  visit: Visit;
  device: Call['device'];
  /** What the user has opened to it. */
  folders: Folder[];
};
type Arguments = Record<string, unknown>;
type Tool = {
  description: string;
  properties: Record<string, { type: 'string' | 'integer'; description: string }>;
  required: string[];
  changes?: true;
  run: (visitor: Visitor, sent: Arguments) => string | Promise<string>;
};

const { read, write } = drivePermission;
const mostHits = 25;
const pageLength = 50_000;
const textOf = (sent: Arguments, name: string) => {
  const value = sent[name];
  if (typeof value === 'string' || typeof value === 'number') return String(value);
  throw new Refusal(400, 'INVALID_INPUT', `"${name}" is missing`);
};

/** The folders of a consent, and those that other companies share and that have their place in them. */
function openFolders({ grants, companyId }: Connection, { db, viewer }: Visit): Folder[] {
  const own = grants.map(({ node_id: id, allow_mask: mask }) => ({ id: toNodeId(id)!, mask }));
  const shared = [...viewer.sharedRoots()].flatMap(([id, { mountId, companyId: throughId }]) => {
    const place = throughId === companyId ? whereIs(db, mountId) : undefined;
    const around = own.filter((folder) => place?.path.includes(folder.id));
    return around.map(({ mask }) => ({ id, mask }));
  });
  return [...own, ...shared];
}

/** Whether a node lies in one of them. What the user himself may do there is asked besides. */
const isGranted = ({ folders }: Visitor, { path, isTrashed }: Found, needed: number) =>
  !isTrashed &&
  folders.some(({ id, mask }) => (mask & needed) === needed && path.some((step) => step.id === id));

function requireGranted(visitor: Visitor, node: Found, needed: number) {
  if (!isGranted(visitor, node, needed))
    throw new Refusal(403, 'FORBIDDEN', 'The user has not opened this folder to you');
  return node;
}

const tools: Record<AssistantTool, Tool> = {
  find_files: {
    description: 'Finds files of the company by words in their names and texts. Answers their ids.',
    properties: { query: { type: 'string', description: 'Words to look for' } },
    required: ['query'],
    run: (visitor, sent) => {
      const { visit, connection, folders } = visitor;
      const within = folders.map(({ id }) => id);
      const query = textOf(sent, 'query');
      const { results: hits, total } = findFiles(visit, connection.companyId, query, mostHits, within);
      if (hits.length === 0) return 'Nothing was found';
      const lines = hits.map(({ id, name, folder_names: folders, snippet }) =>
        [`${id}: ${[...folders, name].join(' / ')}`, snippet.map(({ text }) => text).join('')]
          .filter(Boolean)
          .join('\n  ')
      );
      if (total > hits.length) lines.push('[There are more. More words find fewer files]');
      return lines.join('\n');
    }
  },
  read_file: {
    description: `Reads the text of a file, ${pageLength} characters at a time.`,
    properties: {
      id: { type: 'string', description: 'The id of the file' },
      from: { type: 'integer', description: 'The first character, 0 for the beginning' }
    },
    required: ['id'],
    run: (visitor, sent) => {
      const { row } = requireGranted(visitor, findNode(visitor.visit, textOf(sent, 'id')), read);
      const known = visitor.visit.db.one<{ text: string }>(
        "SELECT text FROM drive_texts WHERE node_id = :id AND status = 'ready'",
        { id: row.id }
      );
      if (!known) throw new Refusal(409, 'NO_TEXT', 'This file has no text that could be read');
      const from = Math.max(0, Number(sent.from ?? 0) || 0);
      const part = known.text.slice(from, from + pageLength);
      const end = from + part.length;
      if (end < known.text.length) return `${part}\n[It goes on at ${end} of ${known.text.length}]`;
      return end < longestFileText ? part : `${part}\n[The file has more text, which isn't read]`;
    }
  },
  save_file: {
    description: 'Saves a text as a new file in a folder.',
    properties: {
      folder_id: {
        type: 'string',
        description: 'The id of the folder. Without it the first that is open to you'
      },
      name: { type: 'string', description: 'The name of the file with its ending, such as "Beleška.txt"' },
      text: { type: 'string', description: 'What the file will contain' }
    },
    required: ['name', 'text'],
    changes: true,
    run: async (visitor, sent) => {
      const { service, connection, visit, device, folders } = visitor;
      const folderId =
        sent.folder_id === undefined
          ? folders.find(({ id, mask }) => mask & write & (visit.viewer.rightsOn(id)?.childrenMask ?? 0))?.id
          : textOf(sent, 'folder_id');
      if (!folderId) throw new Refusal(403, 'FORBIDDEN', 'The user has opened no folder to you for saving');
      const name = readName(textOf(sent, 'name'));
      const id = await service.files.storeDuring(async (store) => {
        const file = await store(Buffer.from(textOf(sent, 'text')));
        return service.db.transaction(() => {
          const folder = requireGranted(visitor, findTarget(visit, folderId), write);
          // In the company's log it stands as his user's own upload, with the program that has called.
          const call = { db: visit.db, now: visit.now, params: { nodeId: String(folder.row.id) }, device };
          const booking = { userId: visit.viewer.userId, companyId: connection.companyId };
          writeAudit(uploadDriveFile, { ...call, body: { name } }, booking);
          return uploadInto(visit, folder, { name, type: '' }, file);
        });
      });
      return `Saved with the id ${id}`;
    }
  },
  see_portfolios: {
    description: 'Lists the property portfolios that are open to you, or says what is known of one.',
    properties: { portfolio_id: { type: 'string', description: 'Without it the portfolios are listed' } },
    required: [],
    run: ({ visit, connection }, sent) =>
      describePortfolios(
        { db: visit.db, connection, now: visit.now },
        sent.portfolio_id === undefined ? undefined : textOf(sent, 'portfolio_id')
      )
  }
};

const toText = (text: string, isError = false) => ({ content: [{ type: 'text', text }], isError });

async function callTool(visitor: Visitor, { name, arguments: sent }: { name?: string; arguments?: unknown }) {
  const allowed = visitor.connection.tools.find((tool) => tool === name);
  if (!allowed) return toText(`${name} is not allowed here`, true);
  try {
    return toText(await tools[allowed].run(visitor, Object(sent) as Arguments));
  } catch (error) {
    if (error instanceof Refusal) return toText(error.message, true);
    throw error;
  }
}

const listTools = ({ connection }: Visitor) =>
  connection.tools.map((name) => {
    const { description, properties, required, changes } = tools[name];
    return {
      name,
      description,
      inputSchema: { type: 'object', properties, required },
      annotations: changes ? { destructiveHint: false } : { readOnlyHint: true }
    };
  });

type Message = { id?: string | number; method?: string; params?: unknown };

async function answer(visitor: Visitor, { method, params: sent }: Message) {
  const params = Object(sent) as Record<string, unknown>;
  if (method === 'initialize') {
    return {
      protocolVersion: params.protocolVersion ?? '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 'velmora', version: '1' }
    };
  }
  if (method === 'ping') return {};
  if (method === 'tools/list') return { tools: listTools(visitor) };
  if (method === 'tools/call') return callTool(visitor, params);
  return undefined;
}

/** Of a call, in which a tool may save a text as long as a thick book. */
const largestMessage = 5 * 1024 * 1024;
const tokenOf = ({ headers }: FastifyRequest) => (headers.authorization ?? '').split(' ')[1] ?? '';

/** Each call stands for itself, so a restart interrupts nobody. */
defineProtocol((app, service) => {
  const address = `${serviceBase}/mcp`;
  const findCaller = (request: FastifyRequest, now: string) =>
    findConnection(service.db, tokenOf(request), now);
  // What a stranger sends isn't even read.
  const refuseStrangers = async (request: FastifyRequest, reply: FastifyReply) => {
    if (findCaller(request, new Date().toISOString())) return;
    const where = `resource_metadata="${originOf(request)}/.well-known/oauth-protected-resource${address}"`;
    return reply
      .status(401)
      .header('WWW-Authenticate', `Bearer ${tokenOf(request) ? 'error="invalid_token", ' : ''}${where}`)
      .send({ error: 'Sign in first' });
  };
  const options = { bodyLimit: largestMessage, onRequest: refuseStrangers };
  app.post<{ Body: Message | undefined }>(address, options, async (request, reply) => {
    const now = new Date().toISOString();
    const connection = findCaller(request, now);
    if (!connection) return refuseStrangers(request, reply);
    countProtocolCall({ db: service.db, key: connection, now }, request, reply);
    keepPace(service.db, connection, now);
    const message = request.body ?? {};
    // A notification wants no answer.
    if (message.id === undefined) return reply.status(202).send();
    const visit = visitOf({ db: service.db, caller: connection.caller, now });
    const folders = openFolders(connection, visit);
    const result = await answer({ service, connection, visit, folders, device: deviceOf(request) }, message);
    return {
      jsonrpc: '2.0',
      id: message.id,
      ...(result ? { result } : { error: { code: -32601, message: `${message.method} is not known here` } })
    };
  });
  // There are no streams and no sessions; a client takes 404 for a fault.
  for (const method of ['GET', 'DELETE'] as const)
    app.route({
      method,
      url: address,
      handler: (_, reply) => reply.status(405).header('Allow', 'POST').send()
    });
});
