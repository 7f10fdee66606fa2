type Filter = { name?: string; value?: string; active: boolean; valueOnly: boolean };

/** What stands on a filter's button: its name until it narrows the list, then its value. */
export function filterText({ name, value, active, valueOnly }: Filter) {
  if (!name || !value) return value || name;
  if (!active) return name;
  return valueOnly ? value : `${name}: ${value}`;
}
