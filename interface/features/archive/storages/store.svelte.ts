/*
 * Keeps the list of storage locations with their units, the one that is open and the search over
 * them, and offers the moves, deletions and dialogs that change them. The server's list is the
 * only source: after a change everything is loaded again instead of being patched here. The two
 * form factories take the `Storages` instance they belong to, so that saving can open a new
 * location and refresh the same list.
 */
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
  /**
   * Empty while there is no location to open.
   */
  locationId = $state('');
  search = $state('');

  readonly open = $derived(this.locations?.find(({ id }) => id === this.locationId));
  /**
   * An empty search finds every location, since any text includes the empty string. Before the
   * first answer the result is an empty list, not undefined.
   */
  readonly found = $derived(
    (this.locations ?? []).filter(({ name, address }) =>
      foldLetters(`${name} ${address}`).includes(foldLetters(this.search.trim()))
    )
  );

  load = async (signal?: AbortSignal) => {
    const locations = await apiClient.call(listStorageLocations, { signal });
    this.locations = locations;
    // Keeps the open location as long as the new list has it; otherwise the first one opens, or
    // none if the list is empty.
    if (!locations.some(({ id }) => id === this.locationId)) this.locationId = locations[0]?.id ?? '';
  };

  /**
   * Judged by the loaded list, so the answer is false for an unknown location and before the first
   * load.
   */
  holds = (locationId: string, unit: StorageUnit) =>
    Boolean(this.locations?.find(({ id }) => id === locationId)?.storages.some(({ id }) => id === unit.id));

  move = async (unit: StorageUnit, locationId: string) => {
    // Putting a unit back where it already lies sends no request and shows no message.
    if (this.holds(locationId, unit)) return;
    try {
      await apiClient.call(moveStorageUnit, {
        params: { unitId: unit.id },
        body: { location_id: locationId }
      });
      reportSuccess('success.updated');
      // The unit leaves one location's list and joins another's, so both are read afresh.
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
    // If the open location was the one deleted, `load` moves on to the first that remains.
    refreshes: () => this.load()
  });
}

type LocationForm = { id: string; version?: number; name: string; address: string };

export const locationForm = (storages: Storages) =>
  new DialogForm<LocationForm>(
    { id: '', name: '', address: '' },
    {
      // A name of nothing but spaces counts as missing.
      findFault: ({ name }) => (name.trim() ? undefined : { field: 'name', text: 'forms.checkHighlighted' }),
      send: async ({ id, version, name, address }, operation_id) => {
        const body = { name, address, operation_id };
        // An empty id means a new location. The version goes along only when editing, as a new one
        // has none yet.
        const written = await (id
          ? apiClient.call(editStorageLocation, { params: { locationId: id }, body: { ...body, version } })
          : apiClient.call(addStorageLocation, { body }));
        // Has to be set before `done` loads the list: `load` keeps this id if it finds it there,
        // so a location just added is the one that opens.
        storages.locationId = written.id;
        return written;
      },
      failures: archiveFailures,
      done: ({ id }) => {
        reportSuccess(id ? 'success.updated' : 'success.added');
        return storages.load();
      },
      record: {
        // Reads from the server instead of `storages.locations`, which may be older. The result is
        // undefined if the location has gone.
        read: async ({ id }) =>
          (await apiClient.call(listStorageLocations)).find((location) => location.id === id),
        labels: { name: 'common.name', address: 'storages.address' }
      }
    }
  );

export const unitForm = (storages: Storages) =>
  new DialogForm(
    { id: '', location_id: '', name: '' },
    {
      findFault: ({ name }) => (name.trim() ? undefined : { field: 'name', text: 'forms.checkHighlighted' }),
      // Editing sends the name alone; `location_id` matters only for a new unit, since changing
      // the place of an existing one is the job of `Storages.move`.
      send: ({ id, location_id: locationId, name }, operation_id) =>
        id
          ? apiClient.call(editStorageUnit, { params: { unitId: id }, body: { name } })
          : apiClient.call(addStorageUnit, { params: { locationId }, body: { name, operation_id } }),
      failures: archiveFailures,
      done: ({ id }) => {
        reportSuccess(id ? 'success.updated' : 'success.added');
        return storages.load();
      }
    }
  );
