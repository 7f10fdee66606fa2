const cyrillic = 'абвгдђежзијклљмнњопрстћуфхцчџш';
const latin = 'a b v g d đ e ž z i j k l lj m n nj o p r s t ć u f h c č dž š'.split(' ');
const letters = new Map(
  [...cyrillic].flatMap((letter, index) => {
    const plain = latin[index] ?? letter;
    return [
      [letter, plain],
      [letter.toUpperCase(), plain.toUpperCase()]
    ];
  })
);

/** Serbian Cyrillic in Latin letters; everything else stays as it is. */
export function cyrillicToLatin(text: string) {
  return text.replace(/[\u0400-\u04ff]/g, (letter) => letters.get(letter) ?? letter);
}
