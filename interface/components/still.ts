import type { Attachment } from 'svelte/attachments';

/**
 * For a form whose record is on its way: what is typed meanwhile would be lost with it. Where the record isn't saved,
 * the user is where he was.
 */
export const stillWhile =
  (isSaving: boolean): Attachment<HTMLElement> =>
  (form) => {
    if (!isSaving) return;
    const place = document.activeElement;
    form.inert = true;
    return () => {
      form.inert = false;
      // Beside the form he may be writing elsewhere by now.
      const isWaiting = form.contains(place) && document.activeElement?.contains(place);
      if (isWaiting && place instanceof HTMLElement) place.focus();
    };
  };
