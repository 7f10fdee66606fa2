import { regionPath } from '#core/addresses.ts';

export const companySettings = () => regionPath('/company/settings');
