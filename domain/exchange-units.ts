export type UnitRow = [code: string, symbol: string, serbian: string, english: string];

/** Units that the exchange offers first. */
export const usualUnits: UnitRow[] = [
  ['H87', 'kom', 'komad', 'piece'],
  ['KGM', 'kg', 'kilogram', 'kilogram'],
  ['GRM', 'g', 'gram', 'gram'],
  ['TNE', 't', 'tona', 'tonne'],
  ['MTR', 'm', 'metar', 'metre'],
  ['KMT', 'km', 'kilometar', 'kilometre'],
  ['LTR', 'l', 'litar', 'litre'],
  ['MTK', 'm²', 'kvadratni metar', 'square metre'],
  ['KMK', 'km²', 'kvadratni kilometar', 'square kilometre'],
  ['MTQ', 'm³', 'kubni metar', 'cubic metre'],
  ['KWH', 'kWh', 'kilovat-sat', 'kilowatt hour'],
  ['MIN', 'min', 'minut', 'minute'],
  ['HUR', 'h', 'sat', 'hour'],
  ['DAY', 'dan', 'dan', 'day'],
  ['MON', 'mes', 'mesec', 'month'],
  ['ANN', 'god', 'godina', 'year']
];

export const otherUnits: UnitRow[] = [
  ['ACT', 'akt', 'aktivnost', 'activity'],
  ['C62', 'jed', 'jedinica', 'one'],
  ['CMK', 'cm²', 'kvadratni centimetar', 'square centimetre'],
  ['CMT', 'cm', 'centimetar', 'centimetre'],
  ['DMT', 'dm', 'decimetar', 'decimetre'],
  ['DZN', 'tuce', 'tuce', 'dozen'],
  ['E48', 'usl', 'usluga', 'service unit'],
  ['E49', 'r. dan', 'radni dan', 'working day'],
  ['E54', 'put', 'putovanje', 'trip'],
  ['GWH', 'GWh', 'gigavat-sat', 'gigawatt hour'],
  ['HAR', 'ha', 'hektar', 'hectare'],
  ['HLT', 'hl', 'hektolitar', 'hectolitre'],
  ['IE', 'os', 'osoba', 'person'],
  ['LM', 'm', 'dužni metar', 'linear metre'],
  ['MGM', 'mg', 'miligram', 'milligram'],
  ['MIL', '1000', 'hiljada', 'thousand'],
  ['MLT', 'ml', 'mililitar', 'millilitre'],
  ['MMK', 'mm²', 'kvadratni milimetar', 'square millimetre'],
  ['MMT', 'mm', 'milimetar', 'millimetre'],
  ['MWH', 'MWh', 'megavat-sat', 'megawatt hour'],
  ['NMP', 'pak', 'broj pakovanja', 'number of packs'],
  ['NPR', 'par', 'par', 'number of pairs'],
  ['P1', '%', 'procenat', 'percent'],
  ['SEC', 's', 'sekunda', 'second'],
  ['SET', 'set', 'komplet', 'set'],
  ['WEE', 'ned', 'nedelja', 'week'],
  ['XBG', 'kesa', 'kesa', 'bag'],
  ['XBO', 'flaša', 'flaša', 'bottle'],
  ['XBX', 'kutija', 'kutija', 'box'],
  ['XCT', 'karton', 'karton', 'carton'],
  ['XPX', 'paleta', 'paleta', 'pallet'],
  ['XRO', 'rolna', 'rolna', 'roll'],
  ['XSA', 'džak', 'džak', 'sack']
];

const symbols = new Map([...usualUnits, ...otherUnits].map(([code, symbol]) => [code, symbol]));
/** As Serbian documents name a unit on paper: "kom" for "H87". */
export const unitSymbol = (code: string) => symbols.get(code) ?? code;
