import { expect, test } from 'vitest';
import { disableEnforcement, listReleasePolicies, saveReleasePolicy } from '#contract/admin-releases.ts';
import { getUser, reportDevice } from '#contract/user.ts';
import { getVersionPolicy } from '#contract/versions.ts';
import { isUpdateRequired, normalizeVersionPolicy } from '#domain/app-version.ts';
import { useService } from '../../core/service.double.ts';

const { person } = useService();

const policy = {
  latest_version: '1.6.2',
  latest_build: null,
  minimum_version: '1.4.0',
  minimum_build: null,
  enforcement_enabled: true,
  store_url: 'https://example.org/get',
  message: '',
  revision: null
};
const params = { platform: 'linux' };

/** As an installation asks for it at its start. */
async function mustUpdate(version: string) {
  const { call } = await person('milica.saric', 'Sava');
  const published = await call(getVersionPolicy, { query: { ...params, application: 'desktop' } });
  return isUpdateRequired(normalizeVersionPolicy(published), { ...params, version });
}

/** As one that was at work already learns it, whatever it calls. */
async function isRefused(version: string) {
  const { call } = await person('milica.saric', 'Sava');
  const refused = await call(getUser, { headers: { 'X-App-Version': `${params.platform}/${version}` } });
  return isUpdateRequired(normalizeVersionPolicy(refused), { ...params, version });
}

test('an old version is told to update by what an operator has published, until he lets it in again', async () => {
  const { call } = await person('operator', 'Sava');
  expect(await mustUpdate('1.3.9')).toBe(false);
  expect(await call(saveReleasePolicy, { params, body: policy })).toMatchObject({ revision: 1 });
  expect([await mustUpdate('1.3.9'), await mustUpdate('1.4.0')]).toEqual([true, false]);
  expect([await isRefused('1.3.9'), await isRefused('1.4.0')]).toEqual([true, false]);

  // A second operator still has the page open from before.
  expect(await call(saveReleasePolicy, { params, body: policy })).toMatchObject({
    code: 'REVISION_CONFLICT'
  });
  expect(await call(disableEnforcement, { params })).toMatchObject({ revision: 2 });
  expect(await mustUpdate('1.3.9')).toBe(false);
});

test.each([
  ['minimum_version', { minimum_version: '1.7.0' }],
  ['latest_version', { latest_version: '1.6' }],
  ['store_url', { store_url: '' }]
])('a policy that clients would ignore is refused by its %s', async (field, wrong) => {
  const { call } = await person('operator', 'Sava');
  const refused = await call(saveReleasePolicy, { params, body: { ...policy, ...wrong } });
  expect(refused).toMatchObject({ code: 'POLICY_IGNORED', field });
});

test('who would be shut out is counted, and said before it happens', async () => {
  const { call: milica, companyId: company_id } = await person('milica.saric', 'Sava');
  const device = { company_id, platform: 'linux', app_version: '1.5.0' };
  await milica(reportDevice, { body: device, headers: { 'X-Device-Fingerprint': 'pc-1' } });
  const { call } = await person('operator', 'Sava');
  const current = async () =>
    (await call(listReleasePolicies)).items.find(({ platform }) => platform === 'linux')!;
  const { policy: known, in_use: inUse } = await current();
  expect(inUse).toContainEqual({ version: '1.5.0', devices: 1 });

  const body = { ...policy, minimum_version: '1.6.0', revision: known?.revision ?? null };
  const refused = await call(saveReleasePolicy, { params, body });
  expect(refused).toMatchObject({ code: 'SHUTS_OUT', devices: 1, all: 1 });
  expect((await current()).policy).toEqual(known);
  await call(saveReleasePolicy, { params, body: { ...body, accepted_devices: 1 } });
  expect((await current()).policy).toMatchObject({ minimum_version: '1.6.0' });
});
