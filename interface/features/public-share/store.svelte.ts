import { getPublicContent, getPublicShare, openPublicShare, type PublicShare } from '#contract/share.ts';
import { codeOf, failureText } from '#core/failures.ts';
import { publicApiClient } from '#core/http.ts';
import { saveToComputer } from '#core/save-to-computer.ts';

export const passwordCodes = ['WRONG_PASSWORD', 'PASSWORD_REQUIRED', 'TOO_MANY_TRIES'] as const;
export const closedCodes = [
  'SHARE_NOT_FOUND',
  'SHARE_EMPTY',
  'SHARE_EXPIRED',
  'SHARE_USED_UP',
  'SHARE_RESTS'
] as const;
type PasswordCode = (typeof passwordCodes)[number];
type ClosedCode = (typeof closedCodes)[number];
export type SharedDocument = PublicShare['documents'][number];

const inlineTypes = /^(application\/pdf|image\/(png|jpeg|gif|webp|bmp))$/;
export const canShow = ({ mime_type }: SharedDocument) => inlineTypes.test(mime_type);

/** What a stranger sees of a link. */
export class SharedLink {
  readonly id: string;
  share = $state.raw<PublicShare>();
  needsPassword = $state(false);
  passwordCode = $state<PasswordCode>();
  /** Why it leads nowhere. */
  closed = $state<ClosedCode>();
  /** Why it couldn't be opened this time. */
  failure = $state('');
  busy = $state(false);
  downloading = $state(false);
  downloadFailed = $state(false);
  /** What lies beside the facts: the shared file, or one document of several. */
  preview = $state.raw<{ name: string; type: string; content: Promise<Blob> }>();
  #pass = '';

  constructor(id: string) {
    this.id = id;
    this.#pass = readPass(id);
  }

  async open(password?: string) {
    if (this.busy) return;
    this.busy = true;
    this.failure = '';
    this.passwordCode = undefined;
    try {
      const share = password === undefined ? await this.#openAgain() : await this.#unlock(password);
      if (share) this.#show(share);
    } catch (error) {
      this.#refuse(error);
    } finally {
      this.busy = false;
    }
  }

  /** Whoever loads the page anew, or comes back from signing in, doesn't spend a second view. */
  async #openAgain() {
    const found = await publicApiClient.call(getPublicShare, {
      params: { shareId: this.id },
      query: this.#pass ? { pass: this.#pass } : {}
    });
    if (found.share) return found.share;
    this.needsPassword = found.has_password;
    this.share = undefined;
    return found.has_password ? undefined : this.#unlock();
  }

  async #unlock(password?: string) {
    // Kept before it is sent: should the answer get lost, the same view goes on with it.
    if (!this.#pass) keepPass(this.id, (this.#pass = newPass()));
    const { share } = await publicApiClient.call(openPublicShare, {
      params: { shareId: this.id },
      body: { pass: this.#pass, ...(password !== undefined && { password }) }
    });
    return share;
  }

  #show(share: PublicShare) {
    this.needsPassword = false;
    this.share = share;
    if (share.preview !== 'unsupported') this.look();
  }

  #refuse(error: unknown) {
    const code = codeOf(error);
    this.passwordCode = passwordCodes.find((known) => known === code);
    if (!this.#isClosed(error) && !this.passwordCode) this.failure = failureText(error);
  }

  /** The sender may take the link back while somebody looks at it. */
  #isClosed(error: unknown) {
    const code = codeOf(error);
    const closed = closedCodes.find((known) => known === code);
    if (!closed) return false;
    this.closed = closed;
    this.share = this.preview = undefined;
    return true;
  }

  /** Shows the shared file in place, or one document of a digest. */
  look(document?: SharedDocument) {
    const { document_name, mime_type } = this.share!;
    const content = this.#read({ document_id: document?.id });
    // Whoever shows it says so; until then a failure is nobody's.
    content.catch(() => {});
    this.preview = { name: document?.name ?? document_name, type: document?.mime_type ?? mime_type, content };
  }

  /** Without a document all that the link carries, which for several is a ZIP. */
  async download(document?: SharedDocument) {
    const { kind, document_name } = this.share!;
    this.downloading = true;
    this.downloadFailed = false;
    try {
      const blob = await this.#read({ document_id: document?.id, download: true });
      const fileName = document?.name ?? (kind === 'digest' ? `${document_name}.zip` : document_name);
      await saveToComputer(blob, withEnding(fileName, blob));
    } catch (error) {
      console.warn('A shared document could not be downloaded', error);
      this.downloadFailed = !this.#isClosed(error);
    } finally {
      this.downloading = false;
    }
  }

  async #read(query: { document_id?: string; download?: boolean }) {
    const call = () =>
      publicApiClient.call(getPublicContent, {
        params: { shareId: this.id },
        query: { ...query, pass: this.#pass }
      });
    try {
      return await call();
    } catch (error) {
      if (codeOf(error) !== 'PASS_REQUIRED') throw error;
      // The page stood open for longer than its pass holds.
      const share = await this.#openAgain();
      if (!share) throw error;
      this.share = share;
      return call();
    }
  }
}

const endings: Record<string, string> = { 'application/zip': '.zip', 'application/json': '.json' };

/** A backup or a receipt is named in words. */
function withEnding(name: string, { type }: Blob) {
  const ending = endings[type.split(';')[0]!] ?? '';
  return name.toLowerCase().endsWith(ending) ? name : name + ending;
}

/** Unlike `randomUUID`, the browser gives these also to pages that come without encryption, as within an office. */
const newPass = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(24)), (byte) => byte.toString(16).padStart(2, '0')).join(
    ''
  );

const passKey = (id: string) => `velmora:share:${id}`;

function readPass(id: string) {
  try {
    return sessionStorage.getItem(passKey(id)) ?? '';
  } catch {
    return '';
  }
}

function keepPass(id: string, pass: string) {
  try {
    sessionStorage.setItem(passKey(id), pass);
  } catch {}
}
