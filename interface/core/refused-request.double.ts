import { AxiosError, AxiosHeaders, type AxiosRequestConfig, type InternalAxiosRequestConfig } from 'axios';

/** The failure of a request that the service answered with `status`. */
export function refused(
  status: number,
  data: unknown = {},
  { headers = {}, ...request }: AxiosRequestConfig & { headers?: Record<string, string> } = {}
) {
  const config = { url: '/', headers: new AxiosHeaders(), ...request } as InternalAxiosRequestConfig;
  return new AxiosError('Request failed', 'ERR_BAD_REQUEST', config, null, {
    status,
    statusText: 'Refused',
    data,
    headers,
    config
  });
}
