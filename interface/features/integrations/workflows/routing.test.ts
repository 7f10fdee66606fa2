import { expect, test } from 'vitest';
import type { InboxRoutingConfiguration } from '#contract/integration-workflows.ts';
import { startRouting } from './routing.ts';

const saved: InboxRoutingConfiguration = {
  inbox_ids: ['b'],
  base_folder_name: 'Računi',
  path_segments: ['supplier'],
  minimum_confidence: 0.5,
  version: 3
};

test.each<[string, Partial<InboxRoutingConfiguration> | null, Partial<InboxRoutingConfiguration>]>([
  ['opens as it was saved', {}, saved],
  ['offers every mailbox once the chosen ones are gone', { inbox_ids: ['x'] }, { inbox_ids: ['a', 'b'] }],
  ['takes no confidence for a missing one', { minimum_confidence: 0 }, { minimum_confidence: 0.8 }],
  [
    'begins with what most companies want',
    null,
    {
      inbox_ids: ['a', 'b'],
      base_folder_name: 'Iz pošte',
      path_segments: ['year', 'document_type', 'supplier'],
      minimum_confidence: 0.8,
      version: 0
    }
  ]
])('the routing of mail %s', (_promise, change, expected) => {
  const form = startRouting(change && { ...saved, ...change }, [{ id: 'a' }, { id: 'b' }], 'Iz pošte');
  expect(form).toMatchObject(expected);
});
