import { beforeEach, expect, test, vi } from 'vitest';
import { errorReports, queueServerErrorReport } from './error-reports.svelte.ts';
import { refused } from './refused-request.double.ts';

const announced = { 'x-velmora-error-report': 'report-1', 'x-request-id': 'request-1' };
const fingerprint = 'AB'.repeat(32);

beforeEach(() => {
  vi.stubGlobal('location', new URL('http://localhost/company'));
  errorReports.queue = [];
});

test('offers the report that the service has announced', () => {
  const request = { method: 'post', baseURL: '/v1', url: 'drive/nodes', params: { page: 2 } };
  queueServerErrorReport(refused(500, {}, { ...request, headers: announced }));
  expect(errorReports.queue).toMatchObject([
    {
      id: 'report-1',
      requestId: 'request-1',
      method: 'POST',
      apiUrl: 'http://localhost/v1/drive/nodes?page=2'
    }
  ]);
});

test.each([
  ['another status', refused(503, {}, { headers: announced })],
  ['no announced report', refused(500)],
  ['a request that asked for none', refused(500, {}, { headers: announced, skipErrorReportPrompt: true })],
  ['a failure of the page', new Error('x')]
])('offers nothing for %s', (_case, error) => {
  queueServerErrorReport(error);
  expect(errorReports.queue).toEqual([]);
});

test('takes the fingerprint of the service only when it is whole', () => {
  const given = (value: string) => ({ headers: { ...announced, 'x-velmora-error-fingerprint': value } });
  queueServerErrorReport(refused(500, 'a', given(fingerprint)));
  queueServerErrorReport(refused(500, 'b', given(fingerprint.slice(1))));
  expect(errorReports.queue.map((report) => report.fingerprint)).toEqual([
    fingerprint.toLowerCase(),
    expect.stringMatching(/^client-/)
  ]);
});

test('asks once about the same failure, also after it was declined', () => {
  const failure = refused(500, 'the same', { url: '/x', headers: announced });
  queueServerErrorReport(failure);
  queueServerErrorReport(failure);
  expect(errorReports.queue).toHaveLength(1);

  errorReports.settle(errorReports.queue[0]!);
  queueServerErrorReport(failure);
  expect(errorReports.queue).toEqual([]);
});
