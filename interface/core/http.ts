import axios, {
  AxiosError,
  type AxiosInstance,
  type AxiosRequestConfig,
  type InternalAxiosRequestConfig
} from 'axios';
import { untrack } from 'svelte';
import {
  Bytes,
  fillPath,
  type Answer,
  type Body,
  type Endpoint,
  type Params,
  type Query
} from '#contract/endpoint.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { getApiBase } from './config.ts';
import { connection } from './connection.svelte.ts';
import { getDeviceId } from './device-id.ts';
import { queueServerErrorReport } from './error-reports.svelte.ts';
import { tokenStore } from './tokens.svelte.ts';
import { setUpdateRequired, versionGate } from './version-policy.svelte.ts';

type CallOptions<E extends Endpoint> = {
  /** A call that names no company is for the active one. */
  params?: Omit<Params<E>, 'companyId'> & { companyId?: string };
  query?: Query<E>;
  body?: Body<E>;
  /** Sent beside the fields of `body` as a multipart form. */
  files?: Record<string, File | File[]>;
} & Pick<AxiosRequestConfig, 'signal' | 'headers' | 'timeout' | 'onUploadProgress' | 'skipErrorReportPrompt'>;

type ApiClient = AxiosInstance & {
  /** Calls an endpoint of the contract: its address, its records and its answer are typed. */
  call: <E extends Endpoint>(endpoint: E, options?: CallOptions<E>) => Promise<Answer<E>>;
};

/** Set by the session, which knows how to renew itself; the client can't import it back. */
export const sessionHooks = {
  renew: async (): Promise<'renewed' | 'over' | 'unreachable'> => 'over',
  end: () => {}
};

/** With the name of a cookie to repeat in a header, each call would first wait until the browser has looked for it. */
const settings = { withCredentials: true, xsrfCookieName: '' };

export const apiClient = createClient();
installHttpInterceptors(apiClient);

/** For calls that need no sign-in, such as a public share page. */
export const publicApiClient = createClient();

/** Serves the token refresh alone, so that no interceptor can call it in a circle. */
export const refreshClient = axios.create(settings);

// A version that is too old, and a lost connection, are heard of from whichever call comes first.
for (const client of [publicApiClient, refreshClient]) {
  client.interceptors.response.use(noteAnswer, (error: AxiosError) => {
    noteFailure(error);
    passUpdateDemand(error);
    throw error;
  });
}

function createClient(): ApiClient {
  const client = axios.create(settings) as ApiClient;
  // Read anew at each call: a test or the host may set the configuration late.
  client.interceptors.request.use((config) => ({ ...config, baseURL: config.baseURL ?? getApiBase() }));
  client.interceptors.response.use(undefined, readRefusal);
  client.interceptors.response.use(undefined, endDeletion);
  client.call = async (endpoint, options = {}) => {
    const { params, query, body, files, signal, ...rest } = options;
    const answer = await connection.watch((lost) =>
      client
        .request({
          ...rest,
          signal: AbortSignal.any([lost, ...(signal ? [signal as AbortSignal] : [])]),
          method: endpoint.method,
          url: fillPath(endpoint.path, {
            ...params,
            companyId: params?.companyId ?? readPersistedKey('company_id') ?? ''
          }),
          params: query,
          data: files ? toForm(body, files) : body,
          isRepeatable: endpoint.isRepeatable,
          responseType: endpoint.answer === Bytes ? 'blob' : 'json'
        })
        .catch((error: AxiosError) => {
          if (!lost.aborted) throw error;
          throw new AxiosError('Nothing has answered', AxiosError.ERR_NETWORK, error.config, error.request);
        })
    );
    return answer.data as never;
  };
  return client;
}

/** Whoever asks for a file gets bytes, and a refusal comes as bytes too. */
async function readRefusal(error: AxiosError) {
  const { response } = error;
  if (response?.data instanceof Blob && response.data.type.includes('json')) {
    response.data = await new Response(response.data).json().catch(() => null);
  }
  throw error;
}

/** Deletions whose answer was lost. Should their record be gone when they are sent again, they were done. */
const unansweredDeletions = new Set<string>();

function endDeletion(error: AxiosError) {
  const { config, response } = error;
  const address = String(config?.url);
  if (config?.method !== 'delete') throw error;
  if (!response) unansweredDeletions.add(address);
  if (response?.status !== 404 || !unansweredDeletions.has(address)) throw error;
  return { ...response, data: {} };
}

function toForm(fields: object | undefined, files: Record<string, File | File[]>) {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields ?? {}))
    if (value !== undefined) form.append(name, String(value));
  for (const [name, value] of Object.entries(files))
    for (const file of [value].flat()) form.append(name, file);
  return form;
}

export function installHttpInterceptors(client: AxiosInstance) {
  client.interceptors.request.use((config) => {
    // Untracked: else every page that loads in an effect would load again at each token refresh.
    untrack(() => addCommonHeaders(config));
    return config;
  });
  client.interceptors.response.use(noteAnswer, async (error: AxiosError) => {
    const { response, config } = error;
    noteFailure(error);
    passUpdateDemand(error);
    queueServerErrorReport(error);
    if (response?.status !== 401 || !config || !belongsToSession(config)) throw error;

    const usedToken = String(config.headers.get('Authorization') ?? '');
    // Another call may have renewed the session while this one was on its way.
    const isRenewed = Boolean(tokenStore.access) && usedToken !== `Bearer ${tokenStore.access}`;
    const renewal = config.isRetry ? 'over' : isRenewed ? 'renewed' : await sessionHooks.renew();
    if (renewal === 'renewed') {
      config.headers.delete('Authorization');
      return client.request({ ...config, isRetry: true } as AxiosRequestConfig);
    }
    if (renewal === 'over') sessionHooks.end();
    throw error;
  });
}

function noteAnswer<Answer>(answer: Answer) {
  connection.heard(true);
  return answer;
}

function noteFailure({ response, code }: AxiosError) {
  if (response || code === 'ERR_NETWORK') connection.heard(Boolean(response));
}

declare module 'axios' {
  interface AxiosRequestConfig {
    /** This call was already repeated with a new token. */
    isRetry?: boolean;
    isRepeatable?: boolean;
  }
}

function addCommonHeaders(config: InternalAxiosRequestConfig) {
  if (tokenStore.access) config.headers.set('Authorization', `Bearer ${tokenStore.access}`);
  config.headers.set('X-Device-Fingerprint', getDeviceId());
  if (versionGate.client) config.headers.set('X-App-Version', versionGate.client);
  const companyId = readPersistedKey('company_id');
  if (companyId) config.headers.set('company_id', companyId, false);
}

/** Sign-in, refresh and sign-out answer 401 for reasons of their own. */
function belongsToSession({ url = '' }: InternalAxiosRequestConfig) {
  return !/^\/?user\/(login|refresh-tokens|logout|oauth)(\/|$)/.test(url.replace(getApiBase(), ''));
}

function passUpdateDemand({ response }: AxiosError) {
  if (response?.status !== 426) return;
  const body = asRecord(response.data);
  const detail = asRecord(body.detail, body);
  if (detail.code !== 'APP_UPDATE_REQUIRED' && body.code !== 'APP_UPDATE_REQUIRED') return;
  setUpdateRequired(detail.details ?? body.details ?? detail);
}

function asRecord(value: unknown, otherwise: Record<string, unknown> = {}) {
  return value && typeof value === 'object' ? (value as Record<string, unknown>) : otherwise;
}
