/** Whether the calendar lies open beside the page. */
export const calendarPanel = $state({ isOpen: false });
