import {
  addStorageLocation,
  addStorageUnit,
  deleteStorageLocation,
  deleteStorageUnit,
  editStorageLocation,
  editStorageUnit,
  listStorageLocations,
  moveStorageUnit,
  type StorageLocation,
  type StorageUnit
} from '#contract/archive-types.ts';
import { foldLetters } from '#domain/search-text.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { archiveFailures } from '../failures.ts';

/** Where the company keeps its paper. */
export class Storages {
  /** Missing until the first answer. */
  locations = $state.raw<StorageLocation[]>();
  locationId = $state('');
  search = $state('');

  readonly open = $derived(this.locations?.find(({ id }) => id === this.locationId));
  readonly found = $derived(
    (this.locations ?? []).filter(({ name, address }) =>
      foldLetters(`${name} ${address}`).includes(foldLetters(this.search.trim()))
    )
  );

  load = async (signal?: AbortSignal) => {
    const locations = await apiClient.call(listStorageLocations, { signal });
    this.locations = locations;
    if (!locations.some(({ id }) => id === this.locationId)) this.locationId = locations[0]?.id ?? '';
  };

  holds = (locationId: string, unit: StorageUnit) =>
    Boolean(this.locations?.find(({ id }) => id === locationId)?.storages.some(({ id }) => id === unit.id));

  move = async (unit: StorageUnit, locationId: string) => {
    if (this.holds(locationId, unit)) return;
    try {
      await apiClient.call(moveStorageUnit, {
        params: { unitId: unit.id },
        body: { location_id: locationId }
      });
      reportSuccess('success.updated');
      await this.load();
    } catch (error) {
      reportFailure(error, archiveFailures);
    }
  };

  readonly deleteUnit = new Action<StorageUnit>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('confirm.deleteTitle'),
      message: `${translate('confirm.deleteMessage')} (${name})`,
      tone: 'danger'
    }),
    run: ({ id }) => apiClient.call(deleteStorageUnit, { params: { unitId: id } }),
    success: 'success.deleted',
    failures: archiveFailures,
    refreshes: () => this.load()
  });

  readonly deleteLocation = new Action<StorageLocation>({
    label: 'storages.deleteLocation',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('confirm.deleteTitle'),
      message: `${translate('confirm.deleteMessage')} (${name})`,
      tone: 'danger'
    }),
    run: ({ id }) => apiClient.call(deleteStorageLocation, { params: { locationId: id } }),
    success: 'success.deleted',
    failures: archiveFailures,
    refreshes: () => this.load()
  });
}

export const locationForm = (storages: Storages) =>
  new DialogForm(
    { id: '', name: '', address: '' },
    {
      findFault: ({ name }) => (name.trim() ? undefined : { field: 'name', text: 'forms.checkHighlighted' }),
      send: async ({ id, ...body }) => {
        if (id) await apiClient.call(editStorageLocation, { params: { locationId: id }, body });
        else storages.locationId = (await apiClient.call(addStorageLocation, { body })).id;
      },
      failures: archiveFailures,
      done: ({ id }) => {
        reportSuccess(id ? 'success.updated' : 'success.added');
        return storages.load();
      }
    }
  );

export const unitForm = (storages: Storages) =>
  new DialogForm(
    { id: '', location_id: '', name: '' },
    {
      findFault: ({ name }) => (name.trim() ? undefined : { field: 'name', text: 'forms.checkHighlighted' }),
      send: async ({ id, location_id: locationId, name }) => {
        if (id) await apiClient.call(editStorageUnit, { params: { unitId: id }, body: { name } });
        else await apiClient.call(addStorageUnit, { params: { locationId }, body: { name } });
      },
      failures: archiveFailures,
      done: ({ id }) => {
        reportSuccess(id ? 'success.updated' : 'success.added');
        return storages.load();
      }
    }
  );
