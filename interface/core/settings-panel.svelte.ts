import { goto } from '$app/navigation';
import { page } from '$app/state';
import { addresses, type SettingsPlace } from './addresses.ts';

/**
 * The settings of the active company, which any screen can open. Where they stand is written in the address: a reload
 * keeps them, the browser's Back leaves them, and a form with unsaved changes can hold them back.
 */
class SettingsPanel {
  get isOpen() {
    return page.params.companyId !== undefined && page.url.searchParams.get('view') === 'settings';
  }
  get tab() {
    return this.isOpen ? page.url.searchParams.get('tab') : null;
  }
  get subtab() {
    return this.isOpen ? page.url.searchParams.get('subtab') : null;
  }

  /** Within a group the keyboard stays at the tab that was chosen; a new group begins at its heading. */
  open = (place: SettingsPlace = {}) =>
    goto(addresses.companySettings(place), { reset: !this.isOpen || place.tab !== this.tab });
  /** Keeps the tab where only the sub-tab is named. */
  navigate = ({ tab, subtab }: SettingsPlace = {}) => this.open({ tab: tab ?? this.tab, subtab });
  close = () => goto(page.url.pathname);
  snapshot = () => ({ isOpen: this.isOpen, tab: this.tab, subtab: this.subtab });
}

export const settingsPanelStore = new SettingsPanel();
