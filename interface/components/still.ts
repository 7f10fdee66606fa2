import type { Attachment } from 'svelte/attachments';

const controls = 'a, button, input, select, textarea';

/**
 * For a form whose record is on its way: what is typed meanwhile would be lost with it. Where the record isn't saved,
 * the user is where he was. Words alone, such as how far it has come, stay to be read aloud.
 */
export const stillWhile =
  (isSaving: boolean): Attachment<HTMLElement> =>
  (form) => {
    if (!isSaving || !form.querySelector(controls)) return;
    const place = document.activeElement;
    form.inert = true;
    return () => {
      form.inert = false;
      // Beside the form he may be writing elsewhere by now.
      const isWaiting = form.contains(place) && document.activeElement?.contains(place);
      if (isWaiting && place instanceof HTMLElement) place.focus();
    };
  };
