import { getCompanyLogo, uploadCompanyLogo } from '#contract/company-settings.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyLogo } from '#core/company-logo.ts';
import { isCancelled, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { classifyLogoUploadError, validateLogoFile, type LogoErrorCode } from './logo-checks.ts';

export type LogoLoadState = 'loading' | 'ready' | 'missing' | 'error';

/** The company's logo: how it stands, and the picture that is about to take its place. */
export class LogoEditing {
  /** The address of the picture that is shown. */
  logo = $state<string>();
  loadState = $state<LogoLoadState>('loading');
  /** The picture in the editor. */
  chosen = $state.raw<{ file: File; address: string }>();
  isValidating = $state(false);
  isUploading = $state(false);
  error = $state<PlainMessageKey>();

  /** Only the newest attempt may change anything; what comes back later, or when the page is gone, is dropped. */
  #attempt = 0;
  readonly #loads = createRequestScope();
  #requests = new AbortController();

  load = async ({ preserveExisting = false } = {}) => {
    // An answer from before the last upload would bring the old picture back.
    const { isCurrent } = this.#loads.begin();
    if (!preserveExisting) {
      this.loadState = 'loading';
      this.error = undefined;
    }
    try {
      const picture = await this.#fetch(256);
      if (!isCurrent()) return false;
      this.#show(URL.createObjectURL(picture));
      return true;
    } catch (error) {
      if (preserveExisting || !isCurrent()) return false;
      const isMissing = statusOf(error) === 404;
      this.#show(undefined);
      this.loadState = isMissing ? 'missing' : 'error';
      if (!isMissing) this.error = 'company.logoLoadFailed';
      return false;
    }
  };

  check = async (file: File | undefined, attempt = (this.#attempt += 1)) => {
    const isCurrent = () => attempt === this.#attempt && !this.#isGone();
    this.isValidating = false;
    if (this.#refuse(validateLogoFile(file)) || !file) return;
    const address = URL.createObjectURL(file);
    this.isValidating = true;
    let fault: LogoErrorCode | undefined;
    try {
      const image = new Image();
      image.src = address;
      await image.decode();
      const size = { width: image.naturalWidth, height: image.naturalHeight };
      fault = validateLogoFile(file, size, { source: true });
    } catch {
      fault = 'invalid';
    }
    if (!isCurrent()) return URL.revokeObjectURL(address);
    this.isValidating = false;
    if (this.#refuse(fault)) return URL.revokeObjectURL(address);
    this.chosen = { file, address };
  };

  editExisting = async () => {
    if (this.isValidating || this.isUploading) return;
    const attempt = (this.#attempt += 1);
    this.error = undefined;
    this.isValidating = true;
    try {
      const picture = await this.#fetch();
      if (attempt === this.#attempt) {
        await this.check(new File([picture], 'logo.png', { type: 'image/png' }), attempt);
      }
    } catch (error) {
      if (attempt !== this.#attempt || isCancelled(error)) return;
      this.isValidating = false;
      this.error = 'company.logoEditorLoadFailed';
    }
  };

  upload = async (file: File) => {
    if (this.isUploading || this.#refuse(validateLogoFile(file))) return;
    this.isUploading = true;
    const preview = URL.createObjectURL(file);
    try {
      await apiClient.call(uploadCompanyLogo, { files: { file }, signal: this.#requests.signal });
      companyLogo.forget();
      notifySettingsChanged('general', { section: 'logo' });
      reportSuccess('company.logoSaved');
      if (!(await this.load({ preserveExisting: true })) && !this.#isGone()) this.#show(preview);
      this.cancel();
    } catch (error) {
      const code = classifyLogoUploadError(error);
      if (code !== 'cancelled') this.#refuse(code);
    } finally {
      if (this.logo !== preview) URL.revokeObjectURL(preview);
      this.isUploading = false;
    }
  };

  cancel = () => {
    this.#attempt += 1;
    this.isValidating = false;
    if (this.chosen) URL.revokeObjectURL(this.chosen.address);
    this.chosen = undefined;
  };

  stop = () => {
    this.#requests.abort();
    this.#loads.dispose();
    this.cancel();
    this.#show(undefined);
  };

  #isGone = () => this.#requests.signal.aborted;

  /** Asked anew each time: the address of the last picture may still be in a cache. */
  #fetch = (size?: number) =>
    apiClient.call(getCompanyLogo, {
      query: { size, v: String(Date.now()) },
      signal: this.#requests.signal
    });

  #show(address: string | undefined) {
    if (this.logo) URL.revokeObjectURL(this.logo);
    this.logo = address;
    if (address) this.loadState = 'ready';
  }

  #refuse(code: LogoErrorCode | undefined) {
    this.error = code && `company.logoErrors.${code}`;
    return code !== undefined;
  }
}
