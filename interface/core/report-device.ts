import { reportDevice as report } from '#contract/user.ts';
import { platformProvider } from '#platform/provider.ts';
import { apiClient } from './http.ts';

/** Tells the service from which device a company is used. */
export async function reportDevice(companyId: string) {
  const device = await platformProvider.deviceInfo();
  await apiClient.call(report, {
    body: {
      company_id: companyId,
      platform: device.platform ?? '',
      app_version: device.appVersion ?? '',
      platform_version: device.platformVersion ?? undefined,
      manufacturer: device.manufacturer ?? undefined,
      device_model: device.deviceModel ?? undefined,
      cpu_model: device.cpuModel ?? undefined,
      cpu_cores: device.cpuCores ?? undefined,
      screen_width: device.screenWidth ?? undefined,
      screen_height: device.screenHeight ?? undefined
    }
  });
}
