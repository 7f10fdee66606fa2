/** "30.04.2026.", as Serbian papers write it in every language of the page. */
export const printedDay = (day: string) =>
  day && `${day.slice(8, 10)}.${day.slice(5, 7)}.${day.slice(0, 4)}.`;
