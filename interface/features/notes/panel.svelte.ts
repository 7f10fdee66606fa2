/** Whether the notes lie open beside the page. */
export const notesPanel = $state({ isOpen: false });
