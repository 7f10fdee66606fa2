import type { AdminDeviceRecord } from '#contract/admin-companies.ts';
import type { IconName } from '#components/icons.ts';
import { normalizePlatform } from '#domain/app-version.ts';
import { targets } from '../releases/targets.ts';

type Device = Pick<
  AdminDeviceRecord,
  'platform' | 'app_version' | 'device_brand' | 'manufacturer' | 'device_model'
>;

const isHandheld = ({ platform }: Device) => /android|ios|phone|ipad/i.test(platform);

/** Every installed client tells its version. */
const isBrowser = ({ app_version: version }: Device) => !version;

export const deviceIcon = (device: Device): IconName =>
  isBrowser(device) ? 'lucide:globe' : isHandheld(device) ? 'lucide:smartphone' : 'lucide:monitor';

const platformNames: Partial<Record<string, string>> = Object.fromEntries(
  Object.entries(targets).map(([platform, { name }]) => [platform, name])
);
/** As people write it; what isn't known here stays as the device has said it. */
export const platformName = (platform: string) => platformNames[normalizePlatform(platform)] ?? platform;

/** "Lenovo ThinkPad T14", or at least "Windows"; "Web, Windows" for a browser there. */
export const deviceName = (device: Device) =>
  [
    isBrowser(device) && 'Web',
    [device.device_brand || device.manufacturer, device.device_model].filter(Boolean).join(' ') ||
      platformName(device.platform)
  ]
    .filter(Boolean)
    .join(', ');
