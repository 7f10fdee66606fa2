import {
  changeDeliveryPreferences,
  getDeliveryPreferences,
  type DeliveryMode,
  type DeliveryPreferences
} from '#contract/notifications.ts';
import { apiClient } from '#core/http.ts';
import type { NotificationCategory } from '#domain/notification-category.ts';

/** How the user wants to hear of each category in one company. */
export class DeliveryChoices {
  current = $state.raw<DeliveryPreferences | null>(null);
  #companyId = '';

  async load(companyId: string | null, signal: AbortSignal) {
    this.current = null;
    if (!companyId) return;
    this.#companyId = companyId;
    this.current = await apiClient.call(getDeliveryPreferences, { params: { companyId }, signal });
  }

  /** Saved at once. A choice that the service refuses goes back to what it was. */
  async choose(category: NotificationCategory, mode: DeliveryMode) {
    const before = this.current;
    const companyId = this.#companyId;
    if (!before) return;
    this.current = { ...before, [category]: mode };
    try {
      await apiClient.call(changeDeliveryPreferences, { params: { companyId }, body: { [category]: mode } });
    } catch (error) {
      if (this.#companyId === companyId && this.current) {
        this.current = { ...this.current, [category]: before[category] };
      }
      throw error;
    }
  }
}
