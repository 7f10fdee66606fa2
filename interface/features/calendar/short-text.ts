/** A description for narrow places: whole up to 80 characters, else its first 80. */
export const shortText = (text: string) => (text.length > 80 ? `${text.slice(0, 80)}...` : text);
