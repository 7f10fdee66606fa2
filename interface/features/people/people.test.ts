import { AxiosError, AxiosHeaders, type AxiosResponse } from 'axios';
import { expect, test } from 'vitest';
import { readAddUserFailure } from './failures.ts';

test.each([
  [409, { code: 'ALREADY_MEMBER', field: 'username' }, 'ALREADY_MEMBER', 'username'],
  [400, { error: 'The User Already Exists' }, 'USERNAME_TAKEN', undefined],
  [400, { error: 'Korisnik već ima pristup' }, 'ALREADY_MEMBER', undefined],
  [403, { code: 'SOMETHING_NEW', field: 'shoe' }, 'ROLE_FORBIDDEN', undefined],
  [500, undefined, 'ADD_USER_FAILED', undefined]
])('a person refused with %s %j is explained', (status, data, code, field) => {
  const config = { headers: new AxiosHeaders() };
  const response = { status, data, config } as AxiosResponse;
  expect(readAddUserFailure(new AxiosError('', undefined, config, {}, response))).toEqual({ code, field });
});
