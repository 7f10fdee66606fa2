import { reportDevice as report } from '#contract/user.ts';
import { platformProvider } from '#platform/provider.ts';
import { apiClient } from './http.ts';

/** Tells the service from which device a company is used. */
export async function reportDevice(companyId: string) {
  const { platform, appVersion } = await platformProvider.deviceInfo();
  await apiClient.call(report, {
    body: { company_id: companyId, platform: platform ?? '', app_version: appVersion ?? '' }
  });
}
