/** Buildings stand at the top of a portfolio, units in them, and leases on either. */
export const entityTypes = ['building', 'unit', 'lease'] as const;
export type EntityType = (typeof entityTypes)[number];

const parents: Record<EntityType, (EntityType | null)[]> = {
  building: [null],
  unit: ['building', 'unit'],
  lease: ['building', 'unit']
};

/** Whether a place of this kind can lie there; null is the top. */
export const canLieIn = (type: EntityType, parent: EntityType | null) => parents[type].includes(parent);
