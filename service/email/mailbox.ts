import type { MailFolderKind } from '#contract/email.ts';
import { OutsideFailure, Refusal } from '../core/refusal.ts';
import type { MailFile } from './parse-mail.ts';

/** What a server says of a message before it is fetched. */
export type Head = {
  uid: number;
  isRead: boolean;
  size: number;
  arrivedAt: string;
  files: MailFile[];
  /** Some programs write around their pictures: then the beginning of a message lacks words. */
  hasTextBehindFile?: boolean;
  /** By this it is known again, see `identityOf`. */
  identity: string;
};

export type RemoteFolder = { path: string; name: string; kind: MailFolderKind | 'other' };

/** One folder of a mailbox, open for work. Its messages are named by their numbers there. */
export type OpenFolder = {
  /** When this changes, the server counts its messages anew. */
  validity: string;
  /** Grows with each change; empty where the server doesn't count them. */
  modseq: string;
  /** So many messages lie there, of whatever category. */
  count: number;
  /** All messages; of Gmail's inbox only those of the chosen categories. */
  list(): Promise<number[]>;
  heads(uids: number[]): Promise<Head[]>;
  /** Whole messages, or their beginnings. */
  sources(uids: number[], maxLength?: number): Promise<Map<number, Uint8Array>>;
  /** Which messages are read, of all or of those that have changed since. */
  marks(since: string): Promise<{ uid: number; isRead: boolean }[]>;
  setRead(uid: number, isRead: boolean): Promise<void>;
  move(uids: number[], path: string): Promise<void>;
  /** The content of one file, for messages that are too long to be fetched at once; without a `part` all of the message. */
  file(uid: number, part: string): Promise<AsyncIterable<Uint8Array>>;
  has(messageId: string): Promise<boolean>;
  add(source: Uint8Array): Promise<void>;
};

/** A connected mailbox, wherever it is. */
export type Mailbox = {
  folders(): Promise<RemoteFolder[]>;
  in<Result>(path: string, work: (folder: OpenFolder) => Promise<Result>): Promise<Result>;
  /** Not once its line has broken: then nothing more can be asked. */
  isOpen(): Promise<boolean>;
  close(): void;
};

/** The server is away, or doesn't do what it is asked for. */
export class MailServerFailed extends OutsideFailure {
  constructor(message: string) {
    super(message, new Refusal(502, 'MAIL_SERVER_UNREACHABLE', "The mail server can't be reached"));
  }
}

/** The mailbox refuses what it was connected with: only its owner can mend that. */
export class SignInRefused extends OutsideFailure {
  constructor(message: string, options?: ErrorOptions) {
    super(message, new Refusal(409, 'MAIL_SIGN_IN_REFUSED', 'The mailbox refuses the sign-in'), options);
  }
}
