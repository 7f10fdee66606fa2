import { findUnreadEntry } from '../unread-field.ts';

/** What is offered while the user types in a row; -1 highlights none. */
export type Suggestions = { isOpen: boolean; highlighted: number; move: (step: number) => void };

type Deeds = {
  suggestions: Suggestions;
  /** Takes what is highlighted, or what was typed, and leads on to the amounts. */
  choose: () => void;
  /** Makes a line of what was typed, once all its numbers can be read. */
  add: () => void;
};

/** The keys of the row in which the next line is typed: Enter adds, arrows choose what is offered. */
export function answerEntryKey(event: KeyboardEvent, { suggestions, choose, add }: Deeds) {
  // With Ctrl it sends the form, and on a button it presses that.
  if (event.isComposing || event.ctrlKey || event.metaKey || event.target instanceof HTMLButtonElement)
    return;
  if (event.key === 'Enter') {
    const unread = findUnreadEntry(event.currentTarget as HTMLElement);
    if (suggestions.isOpen || isNaming(event.target)) choose();
    else if (unread) unread.focus();
    else add();
  } else if (!suggestions.isOpen) return;
  else if (event.key === 'ArrowDown') suggestions.move(1);
  else if (event.key === 'ArrowUp') suggestions.move(-1);
  else if (event.key === 'Escape') suggestions.isOpen = false;
  else return;
  event.preventDefault();
  event.stopPropagation();
}

/** After a name comes the rest of the line, also where there is nothing to suggest. */
const isNaming = (field: EventTarget | null) =>
  field instanceof HTMLInputElement && field.ariaAutoComplete === 'list' && field.value.trim() !== '';

/** What a field carries whose suggestions lie in a `SuggestionList` with this id. */
export const suggestionField = (listId: string, suggestions: Suggestions) =>
  ({
    role: 'combobox',
    autocomplete: 'off',
    'aria-autocomplete': 'list',
    'aria-expanded': suggestions.isOpen,
    'aria-controls': suggestions.isOpen ? listId : undefined,
    'aria-activedescendant':
      suggestions.isOpen && suggestions.highlighted >= 0 ? `${listId}-${suggestions.highlighted}` : undefined,
    onblur: () => (suggestions.isOpen = false)
  }) as const;
