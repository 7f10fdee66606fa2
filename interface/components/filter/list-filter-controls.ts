import ActionListItem from '../ActionListItem.svelte';
import CompactSelect from './CompactSelect.svelte';
import CompanyFilter from './CompanyFilter.svelte';
import FilterMenu from './FilterMenu.svelte';
import OptionFilterMenu from './OptionFilterMenu.svelte';
import TextArea from '../TextArea.svelte';
import TypeTabs from './TypeTabs.svelte';

/** What list pages place above a table, in one import: `<ListFilterControls.TypeTabs … />`. */
export const ListFilterControls = {
  TypeTabs,
  MultiSelect: OptionFilterMenu,
  CompanyPicker: CompanyFilter,
  CompactSelect,
  TextArea,
  Menu: FilterMenu,
  Link: ActionListItem
};
