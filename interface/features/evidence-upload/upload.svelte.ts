import { isAxiosError } from 'axios';
import {
  getEvidenceUpload,
  largestEvidence,
  mostEvidence,
  sendEvidence,
  type EvidenceUpload
} from '#contract/assurance-issues.ts';
import { codeOf, failureText, statusOf } from '#core/failures.ts';
import { publicApiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { requestEvidenceUpload } from './request.ts';

export const fullText = () =>
  translate('assetAssurance.publicEvidence.full', { values: { count: mostEvidence } });

function explain(error: unknown) {
  const code = codeOf(error);
  if (code === 'TOO_MANY_FILES') return fullText();
  return translate(`assetAssurance.publicEvidence.${code === 'FILE_TOO_LARGE' ? 'tooLarge' : 'notSent'}`);
}

/** What somebody outside was asked for, and the file by which he answers. */
export class EvidenceRequest {
  readonly #token: string;
  request = $state.raw<EvidenceUpload>();
  /** It was withdrawn, or the paper isn't needed any more. */
  isClosed = $state(false);
  /** Why it couldn't be opened this time. */
  failure = $state('');

  file = $state.raw<File>();
  readonly isFit = $derived(
    this.file !== undefined && this.file.size > 0 && this.file.size <= largestEvidence
  );
  /** Why the file can't be sent, or wasn't. */
  fault = $state('');
  isSending = $state(false);
  /** From 0 to 1. */
  progress = $state(0);
  sentName = $state('');

  constructor(token: string) {
    this.#token = token;
  }

  async open(signal?: AbortSignal) {
    this.failure = '';
    try {
      const request = await requestEvidenceUpload(this.#token, (params) =>
        publicApiClient.call(getEvidenceUpload, { params, signal })
      );
      if (!signal?.aborted) this.request = request;
    } catch (error) {
      if (!signal?.aborted && !this.#close(error)) this.failure = failureText(error);
    }
  }

  choose(file: File | undefined) {
    if (!file || this.isSending) return;
    this.sentName = '';
    this.file = file;
    this.fault =
      file.size > largestEvidence
        ? translate('assetAssurance.publicEvidence.tooLarge')
        : file.size === 0
          ? translate('assetAssurance.publicEvidence.empty')
          : '';
  }

  leaveOut = () => {
    this.file = undefined;
    this.fault = '';
  };

  send = async () => {
    const { file, request } = this;
    if (!file || !request || this.isSending) return;
    this.isSending = true;
    this.progress = 0;
    this.fault = '';
    try {
      await publicApiClient.call(sendEvidence, {
        params: { region: request.region, token: this.#token.trim() },
        body: {},
        files: { file },
        // It takes as long as the sender's line needs.
        timeout: 0,
        onUploadProgress: ({ progress = 0 }) => (this.progress = progress)
      });
      this.#thank(file);
    } catch (error) {
      if (this.#close(error)) return;
      if (await this.#hasArrived(file, error)) return this.#thank(file);
      this.fault = explain(error);
    } finally {
      this.isSending = false;
    }
  };

  #thank({ name }: File) {
    this.sentName = name;
    this.file = undefined;
  }

  /** Where only the answer got lost, on the way or at a server between, the request knows of the file. */
  async #hasArrived({ name }: File, error: unknown) {
    const before = this.request?.received_file;
    const isRefused = isAxiosError(error) && error.response !== undefined && error.response.status < 500;
    if (before === name || isRefused) return false;
    await this.open();
    this.failure = '';
    return this.request?.received_file === name;
  }

  #close(error: unknown) {
    this.isClosed = statusOf(error) === 404;
    return this.isClosed;
  }
}
