import type { MicrosoftDrive, MicrosoftItem, MicrosoftSite } from '#contract/microsoft365.ts';

type Folder = { items: MicrosoftItem[]; next: string | null };
export type OpenedFile = {
  name: string;
  type: string;
  size: number;
  read: () => Promise<AsyncIterable<Uint8Array> | Uint8Array>;
};

/** What a connected account can see on OneDrive and SharePoint. */
export type Library = {
  /** The account's own drives, or those of a site. */
  drives: (siteId?: string) => Promise<MicrosoftDrive[]>;
  sites: (text: string) => Promise<MicrosoftSite[]>;
  /** Without a folder the root. */
  items: (driveId: string, folderId?: string, after?: string) => Promise<Folder>;
  open: (driveId: string, fileId: string) => Promise<OpenedFile>;
};
