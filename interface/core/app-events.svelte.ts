import { coreApi } from './core-api.ts';

type AppEvent = { event?: string; data?: Record<string, unknown> };
type SettingsTab = 'general' | 'document-groups' | 'zapisnici' | 'partners' | 'access' | (string & {});

/** The last thing that happened which other screens should know; a component that reads it hears of the next. */
class AppEventBus {
  last = $state.raw<AppEvent>({});

  publish(event: string, data: Record<string, unknown> = {}) {
    this.last = { event, data };
  }
}

export const appEventBus = new AppEventBus();

/** After a settings save: the company's record is loaded anew, and open screens hear of it. */
export function notifySettingsChanged(tab: SettingsTab, extra: Record<string, unknown> = {}) {
  coreApi.forgetCompanyData();
  appEventBus.publish('settings:changed', { tab, ...extra });
}
