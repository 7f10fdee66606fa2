import { addVehiclePlate, deleteVehiclePlate, listVehiclePlates } from '#contract/despatch-advices.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';

/** The plates of the company's vehicles. */
export class VehiclePlates {
  plates = $state.raw<string[]>([]);
  state = $state<'loading' | 'failed' | 'ready'>('loading');
  readonly #requests = createRequestScope(requestScopeKey);

  /** Answers the plate as it is kept. */
  readonly save = new Action<{ plate: string; take: (plate: string) => void }>({
    label: 'despatch.vehiclePlates.saveCurrent',
    icon: 'lucide:plus',
    success: 'despatch.vehiclePlates.saved',
    failed: 'despatch.vehiclePlates.saveFailed',
    run: async ({ plate, take }) => {
      take((await apiClient.call(addVehiclePlate, { body: { plate } })).plate);
      await this.loadVehiclePlates();
    }
  });

  readonly remove = new Action<{ id: string }>({
    label: 'common.delete',
    icon: 'lucide:x',
    run: async ({ id }) => {
      await apiClient.call(deleteVehiclePlate, { params: { plate: id } });
      this.plates = this.plates.filter((plate) => plate !== id);
    }
  });

  loadVehiclePlates = async () => {
    const { signal, isCurrent } = this.#requests.begin();
    this.state = 'loading';
    try {
      const { plates } = await apiClient.call(listVehiclePlates, { signal });
      if (!isCurrent()) return;
      this.plates = plates;
      this.state = 'ready';
    } catch {
      if (isCurrent()) this.state = 'failed';
    }
  };
}
