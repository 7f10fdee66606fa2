/** The colours of badges, notices, and what people colour themselves. The tokens know the light and the dark theme. */
export type RecordColor = {
  id: 'blue' | 'teal' | 'green' | 'orange' | 'red' | 'gray';
  value: string;
  /** For large surfaces with text on them. */
  fill: string;
};

export const recordColors: RecordColor[] = [
  { id: 'blue', value: 'var(--blue)', fill: 'var(--blue-fill)' },
  { id: 'teal', value: 'var(--action)', fill: 'var(--action-fill)' },
  { id: 'green', value: 'var(--green)', fill: 'var(--green-fill)' },
  { id: 'orange', value: 'var(--orange)', fill: 'var(--orange-fill)' },
  { id: 'red', value: 'var(--red)', fill: 'var(--red-fill)' },
  { id: 'gray', value: 'var(--neutral)', fill: 'var(--neutral-fill)' }
];

/** The colour of a record; an id that isn't known, for instance from an older record, draws grey. */
export const colorOf = (id: string) => recordColors.find((color) => color.id === id) ?? recordColors[5]!;
