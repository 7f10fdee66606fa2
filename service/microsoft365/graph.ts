/*
 * Reads OneDrive and SharePoint through Microsoft Graph and shapes the answers to the Library
 * interface. The microsoft connection holds the registration and makes the requests for an
 * account; openGraph binds it to one account and builds the addresses. Listing and opening read
 * JSON, while a file's content is streamed when its read is called.
 */
import type { Database } from '../core/database.ts';
import { Connection, microsoftServer } from '../core/oauth.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import type { Library } from './library.ts';

/**
 * Also compared in files.ts, where this code is what tells a refused account from other failures.
 */
export const refusedCode = 'MICROSOFT_FILES_REFUSED';

export const microsoft = new Connection({
  name: 'Microsoft',
  server: microsoftServer,
  scope: 'openid email profile offline_access Files.Read.All Sites.Read.All',
  parameters: { prompt: 'select_account' },
  // A function, so the environment is read when the registration is needed and not when the module
  // loads.
  registration: () => ({
    id: process.env.MICROSOFT_FILES_CLIENT_ID,
    secret: process.env.MICROSOFT_FILES_CLIENT_SECRET
  }),
  accounts: 'microsoft_files_accounts',
  codes: {
    notConfigured: 'MICROSOFT_FILES_NOT_CONFIGURED',
    unreachable: 'MICROSOFT_FILES_UNREACHABLE',
    refused: refusedCode
  }
});

const graph = 'https://graph.microsoft.com/v1.0';
const filesAtOnce = 200;
/** A large file may take long. */
const downloadPatience = 15 * 60_000;

type Listed<Entry> = { value?: Entry[]; '@odata.nextLink'?: string };
type Drive = { id: string; name?: string; driveType?: string };
type Site = { id: string; displayName?: string; name?: string; webUrl?: string };
type Item = {
  id: string;
  name: string;
  size?: number;
  lastModifiedDateTime?: string;
  folder?: object;
  file?: { mimeType?: string };
};

/**
 * Encodes what is put in, so a slash or question mark in an id can't change the path: the site
 * 's,1' gives /sites/s%2C1/drives.
 */
const path = (strings: TemplateStringsArray, ...ids: string[]) =>
  graph + String.raw({ raw: strings }, ...ids.map(encodeURIComponent));

/** The files of a real account. */
export function openGraph(db: Database, accountId: string): Library {
  async function read<Answer>(address: string) {
    const response = await microsoft.request(db, accountId, address);
    // All that isn't about the account itself is about the place that was asked for.
    if (!response.ok) throw notFound('This place on OneDrive or SharePoint');
    return (await response.json()) as Answer;
  }

  return {
    drives: async (siteId) => {
      const { value = [] } = await read<Listed<Drive>>(
        siteId ? path`/sites/${siteId}/drives` : path`/me/drives`
      );
      return value.map(({ id, name = '', driveType = '' }) => ({ id, name, driveType }));
    },

    sites: async (text) => {
      const { value = [] } = await read<Listed<Site>>(path`/sites?search=${text}`);
      return value.map(({ id, displayName, name = '', webUrl = '' }) => ({
        id,
        name: displayName ?? name,
        web_url: webUrl
      }));
    },

    items: async (driveId, folderId, after) => {
      // $skiptoken is left out for the first page.
      const query = new URLSearchParams({
        $select: 'id,name,size,lastModifiedDateTime,folder,file',
        $top: String(filesAtOnce),
        ...(after && { $skiptoken: after })
      });
      // An empty folder id means the top of the drive.
      const folder = folderId ? path`/drives/${driveId}/items/${folderId}` : path`/drives/${driveId}/root`;
      const answer = await read<Listed<Item>>(`${folder}/children?${query}`);
      // The link to the next page is cut down to its token: one ending in ?$skiptoken=more gives
      // 'more'. On the last page there is no link, URL.parse gives null, and so does next.
      return {
        // Notebooks are neither.
        items: (answer.value ?? [])
          .filter((item) => item.folder ?? item.file)
          .map((item) => ({
            id: item.id,
            name: item.name,
            is_folder: item.folder !== undefined,
            size: item.size ?? 0,
            updated_at: item.lastModifiedDateTime ?? null
          })),
        next: URL.parse(answer['@odata.nextLink'] ?? '')?.searchParams.get('$skiptoken') ?? null
      };
    },

    open: async (driveId, fileId) => {
      const address = path`/drives/${driveId}/items/${fileId}`;
      const { name, size = 0, file } = await read<Item>(`${address}?$select=id,name,size,file`);
      // Folders and notebooks have no file part and can't be copied.
      if (!file) throw notFound('This file');
      return {
        name,
        size,
        type: file.mimeType ?? '',
        // The time limit covers the whole download, as the signal also ends a body that is still
        // arriving.
        read: async () => {
          const response = await microsoft.request(db, accountId, `${address}/content`, {
            signal: AbortSignal.timeout(downloadPatience)
          });
          if (!response.ok || !response.body) throw notFound('This file');
          return whole(response.body);
        }
      };
    }
  };
}

/**
 * The status was fine by the time the body breaks off, so the failure has to come out of the
 * stream itself. Parts handed on before it are incomplete, and whoever consumes them must let the
 * error stop the copy.
 */
async function* whole(parts: AsyncIterable<Uint8Array>) {
  try {
    yield* parts;
  } catch (error) {
    console.error('[microsoft365]', error);
    throw new Refusal(502, 'MICROSOFT_FILES_UNREACHABLE', 'The file did not arrive whole');
  }
}
