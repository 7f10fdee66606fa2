import { forgetTrustedDevice, type TrustedDevice } from '#contract/user-security.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import type { MethodType, TwoFactor } from './two-factor.svelte.ts';

export const disableMethodAction = (twoFactor: TwoFactor) =>
  new Action<MethodType>({
    label: 'auth.disable',
    icon: 'lucide:shield-off',
    question: (type) => ({
      title: translate('auth.disableQuestion', {
        values: { method: translate(`twoFactor.methods.${type}`) }
      }),
      message: twoFactor.methods.length === 1 ? translate('auth.disableMessage') : undefined,
      danger: true
    }),
    success: 'auth.disabled',
    run: (type) => twoFactor.disable(type),
    refreshes: () => twoFactor.load()
  });

export const renewCodesAction = (twoFactor: TwoFactor) =>
  new Action({
    label: 'auth.renewRecoveryCodes',
    icon: 'lucide:refresh-cw',
    question: () => ({
      title: translate('auth.renewRecoveryCodesQuestion'),
      message: translate('auth.renewRecoveryCodesMessage')
    }),
    run: () => twoFactor.renewRecoveryCodes(),
    refreshes: () => twoFactor.load()
  });

export const forgetDeviceAction = (reload: () => unknown) =>
  new Action<TrustedDevice>({
    label: 'auth.forgetDevice',
    icon: 'lucide:trash-2',
    success: 'auth.deviceForgotten',
    run: (device) => apiClient.call(forgetTrustedDevice, { params: { deviceId: device.id } }),
    refreshes: reload
  });
