import type { AdminDeviceRecord } from '#contract/admin-companies.ts';
import type { IconName } from '#components/icons.ts';
import { targets } from '../releases/targets.ts';

type Device = Pick<AdminDeviceRecord, 'platform' | 'device_brand' | 'manufacturer' | 'device_model'>;

const isHandheld = ({ platform }: Device) => /android|ios|phone|ipad/i.test(platform);

export const deviceIcon = (device: Device): IconName =>
  isHandheld(device) ? 'lucide:smartphone' : device.platform === 'web' ? 'lucide:globe' : 'lucide:monitor';

const platformNames: Partial<Record<string, string>> = {
  web: 'Web',
  ...Object.fromEntries(Object.entries(targets).map(([platform, { name }]) => [platform, name]))
};
/** As people write it; what isn't known here stays as the device has said it. */
export const platformName = (platform: string) => platformNames[platform] ?? platform;

/** "Lenovo ThinkPad T14", or at least "Windows". */
export const deviceName = (device: Device) =>
  [device.device_brand || device.manufacturer, device.device_model].filter(Boolean).join(' ') ||
  platformName(device.platform);
