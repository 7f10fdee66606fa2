/*
 * Checks which types a template preselects and how each type of the catalogue is rated against
 * what the company already has.
 */
import { expect, test } from 'vitest';
import type { DocumentGroup, DocumentSubgroup } from '#contract/archive-types.ts';
import { TypeImport } from './import.svelte.ts';
import { Classification } from './store.svelte.ts';

/**
 * Has a code unless told otherwise, so a known type counts as complete by default.
 */
const type = (name: string, code = 'I-1'): DocumentSubgroup => ({
  id: name,
  group_id: 'g1',
  name,
  saving_duration: 60,
  klasifikaciona_oznaka: code,
  broj_saglasnosti: '',
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja_uslov: '',
  version: 1
});

test('a template chooses what the company lacks, whole groups where it names no types', () => {
  const own: DocumentGroup = {
    id: 'g1',
    name: 'Porezi',
    is_system: false,
    subgroups: [type('PDV'), type('Rešenja', '')]
  };
  // The groups are set by hand, so nothing has to be loaded.
  const classification = new Classification();
  classification.groups = [own];
  const taking = new TypeImport(classification);
  const subgroups = [type('PDV'), type('Rešenja'), type('Ostalo')];
  taking.catalogue = {
    groups: [
      { name: 'Porezi', subgroups },
      { name: 'Gradnja', subgroups: [type('Atesti'), type('Dnevnici')] }
    ],
    templates: []
  };
  // Covers a whole group, a named type, and a group the catalogue doesn't know, which is skipped.
  // Of Porezi only Ostalo is left, as the company has the other two.
  taking.use({ id: 'building', preselected: { Porezi: [], Gradnja: ['Atesti'], Nepoznato: [] } });
  const chosen = taking.chosen.map((key) => JSON.parse(key) as unknown);
  expect(chosen).toEqual([
    ['Porezi', 'Ostalo'],
    ['Gradnja', 'Atesti']
  ]);
  expect(subgroups.map((known) => taking.offerOf('Porezi', known))).toEqual(['exists', 'completes', 'new']);
});
