/*
 * Tells what a date or a sum is by the label words near it. Two tables pair each meaning with a
 * pattern built by `wording`, and the search functions take such a table as an argument, so dates
 * and money share the same logic. Text in front of a value is searched for the label that ends
 * last, text behind it for the one that starts first; names of fields go through the search for
 * text in front. The functions keep no state, and a missing label comes back as undefined, which
 * leaves the caller to try other evidence. The patterns are spelled without diacritics, so the
 * text must come in the same plain form.
 */
import { hasWord, wording } from './wording.ts';

/** What a date or a sum of a paper can be. "other" are those that are easily taken for one of the others. */
export type Meaning =
  | 'start'
  | 'end'
  | 'issued'
  | 'signed'
  | 'inspected'
  | 'nextInspection'
  | 'handedOver'
  | 'rent'
  | 'deposit'
  | 'other';

/** The words before a date, in Serbian, English, German and Slovenian, that say what it is. */
export const dateLabels: [Meaning, RegExp][] = [
  [
    'start',
    wording(`
      datum (pocetka|stupanja na snagu), pocetkom, pocetak( (osiguranja|zakupa|vazenja|ugovora|pokrica))?, pocinj*( da tece| teci)?, poce(o|la|lo|ti)
      tece od, tec(i|e) (od|pocev), (vazi|vrijedi|vazenje|vaznost|vazec*|traje|trajanje) od, (izdaje|daje|uzima)( se)?( u zakup)?( pocev)? od, (na snazi|u vaznosti|primenjuje se) od, (osiguranje|pokrice|zakup|podzakup|zavarovanje|kritje|najem) od, stupa na snagu
      (na )?(ne)?odreden* vrem*( \\S+){0,4} (od|pocev od), pocev(si)? od, pocinjuci od
      (commencement|start|starting|effective|inception|begin(ning)?) date, date of (commencement|inception), commenc*( on| from)?, start(s|ing)( on| from)?, begin(s|ning)( on| from)?
      (valid|effective|in force|in effect|cover*) (from|as of|since), effective, inception, with effect from, takes effect( on| from)?, (lease|tenancy|policy|term) (start|from|begins)
      [a-z]*(miet|vertrags|versicherungs|pacht|lauf|gultigkeits)~beginn*, beginn( der?s? (miet|versicherung|vertrag)[a-z]*)?, beginn(t|end)( am| mit| ab)?, begonnen
      (gultig|gultigkeit|wirksam|befristet|unbefristet|in kraft|versichert|laufzeit) (ab|von|vom|seit|mit)( dem)?, (ab|mit) wirkung (ab|vom|zum)
      zacetek( (veljavnosti|najema|zavarovanja))?, zacn*( teci| veljati)?, pricn*( teci| veljati)?, (velja|veljavnost|veljavn*|traja) od, steto od, od dne, stopi v veljavo
    `)
  ],
  [
    'end',
    wording(`
      datum (isteka|prestanka|zavrsetka|vazenja|vaznosti), istek*( (osiguranja|zakupa|vazenja|ugovora|roka vazenja))?, istic*, (vazi|vrijedi|vazenje|vaznost|valjanost|vazec*|traje|trajanje|tece|vazeca) (zakljucno )?do
      (osiguranje|pokrice|zakup|podzakup|zavarovanje|kritje|najem) do, (vazi|traje) zakljucno sa, zakljucno (sa|do), rok (vazenja|vaznosti), (zavrsetak|kraj|prestanak) (zakupa|osiguranja|ugovora|vazenja), (prestaje|zavrsava se)( da vazi)?, (produzava|produzuje) se( \\S+){0,3} do
      (expiry|expiration|end|ending|termination|valid until|renewal) date, date of expiry, expir(y|es|ing|ation)( on)?, expire on, end(s|ing)( on)?, end on, terminat(es|ing) on
      valid (until|till|to|through|thru), (lease|tenancy|policy|term) (end|to|ends), (renewed|extended|prolonged) (until|to), good through, remain* in force until
      [a-z]*(miet|vertrags|versicherungs|pacht|lauf)~ende, ende( der?s? (miet|versicherung|vertrag)[a-z]*)?, end(et|end)( am| mit| zum)?, (gultig|gultigkeit|befristet|versichert|laufzeit) (bis|zum)( einschliesslich)?( zum)?
      (vertrags|versicherungs)?ablauf(datum)?( der versicherung)?, lauft( \\S+){0,3} (bis|ab)( zum)?, verlangert( \\S+){0,5} (bis|zum)( zum)?, gultigkeitsdatum, ablaufend am
      (velja|veljavnost|veljavn*|traja|sklenjen* za dolocen cas) do, potek*( veljavnosti| najema)?, potece, izte(k|ce)*, datum (veljavnosti|poteka|prenehanja), konec (najema|zavarovanja|veljavnosti), konca*( se)?, preneha*( veljati)?, podaljsa*( \\S+){0,3} do
    `)
  ],
  [
    'issued',
    wording(`
      datum (i (mesto|vreme) )?(izdavanj*|izdaje|donosenja|izrade|resenja|dokumenta|izpisa|izpiska|izstavitve|odlocbe), (mesto i )?datum izdavanja polise, izdat(a|o|i)?( je)?( dana)?, izdavanj*, izraden*, sa(stavljen|cinjen)*
      (date|day) (of issue|issued|of certificate|of the certificate|of report), issue date, issued( on| at)?, certificate date, drawn up( on)?, shows the entries( \\S+){0,7} on, date of extract, search date
      ausstellungs~datum, datum der (ausstellung|ausfertigung|erstellung), ausgestellt( am)?, ausfertigungs~datum, ausgefertigt( am)?, erstell(t|ungsdatum)( am)?, bescheiddatum, ([a-z]*auszug|ausdruck|abschrift) vom, abfrage~datum, abgefragt am, stand vom, aufgenommen( am)?
      izdan*( dne)?, izstavljen*( dne)?, sestavljen*, (datum in ura|cas) izpisa, izpis ustvarjen, izpisano( dne)?, [a-z]*protokoll vom
    `)
  ],
  [
    'signed',
    wording(`
      zakljucen*, zakljucil*, datum (zakljucenja|potpisivanja|sklenitve|podpisa), potpis*, overen*, sklenjen*, skleneta, sklenil*, podpis*
      made( and entered)?( into)?( on| this)?, entered into, executed, signed, dated, date of (this )?(agreement|lease)
      (ab)?geschlossen, unterzeichn*, unterschrift*
    `)
  ],
  [
    'nextInspection',
    wording(`
      (datum |rok |termin )?(za )?(naredn*|sledec*|iduc*|ponovn*)( [a-z]+){0,2} (kontrol*|pregled*|ispitivanj*|servis*|prover*|merenj*)( do| najkasnije do)?
      (date of )?next( [a-z]+){0,3} (inspection*|test*|service*|visit|check|examination|survey|assessment|review)( due| date| by| before){0,3}, re~inspection( due| date| by){0,3}, next due( date)?, due for( next)? (inspection|test|service)
      nachste[a-z]*( [a-z]+){0,2} [a-z]*(pruf|wartung|kontroll|termin|uberpruf|revision|beschau|befund)[a-z]*( bis| am| fallig){0,3}, wiederkehrende prufung( bis)?, nachprufung( bis)?
      (datum |rok )?(za )?(naslednj*|ponovn*)( [a-z]+){0,2} (pregled*|preizkus*|kontrol*|servis*|meritev|meritve|meritv*)( do)?
    `)
  ],
  [
    'inspected',
    wording(`
      (pregledan|kontrolisan|servisiran)(a|o|i)?( je)?( dana)?, datum (izvrsen* |obavljen* |izvrsenja )?(kontrol*|pregled*|ispitivanj*|servis*|merenj*|prover*|preizkus*|meritev), (kontrol*|pregled|ispitivanj*|servis*|merenj*) (je )?(izvrsen*|obavljen*|izvedeno)( je)?( dana)?
      (inspection|test|service|survey|visit|assessment) date, date of (the )?(inspection|test|service|survey|visit|examination|assessment), (inspected|tested|serviced|examined)( on)?
      [a-z]*pruf~datum, datum der [a-z]*(prufung|wartung|kontrolle|begehung|beschau), [a-z]*prufung (am|vom|durchgefuhrt am), (uber)?pruft am, gepruft( am)?, (wartung|prufung|kontrolle|beschau)( wurde)?( durchgefuhrt| erfolgte?)? (am|vom), prufungstag
      pregled( je bil)?( opravljen*)?( dne), pregledano( dne)?, opravljen* dne
    `)
  ],
  [
    'handedOver',
    wording(`
      datum (i vreme )?(primopredaj*|predaj*|preuzimanj*|prevzema|izrocitve), primopredaj* (izvrsen*|obavljen*)( je)?( dana)?, predat*( je)?( dana)?, preuzet*( je)?( dana)?, predao, predala, preuzeo, preuzela, (useljenj*|iseljenj*)( dana)?
      (date of )?hand~over( date| on| of keys){0,3}, handed over( on)?, (check~in|move~in|possession) date, date of (check|move)~in, possession( given)?( on)?
      [a-z]*(ubergabe|ubernahme|abnahme)~(datum|termin|tag)?( am| vom| erfolgte am)?, datum der (ubergabe|ubernahme), ubergeben( am)?, ubernommen( am)?, einzug( am)?, auszug am
      predal(a|i)?, izrocil(a|i)?, prevzel(a|i)?, (dan )?(primopredaj*|prevzem*|izrocit*)( dne| opravljen* dne)?, izrocen*( dne)?, prevzet*( dne)?
    `)
  ],
  [
    'other',
    wording(`
      dospe*, dospije*, rok (placanja|za uplatu), placa*, uplat*, uplac*, valut*, rat(a|e|u), dostav*, otklon*, popravi*, zamen(iti|i)? do, obracun*, odstampan*, stamp*, indeks*, otkaz*, raskid*, zahtev*, prijav*, roden*, pocetak( [a-z]+)? (merenja|radova|gradnje|gradenja|izgradnje|sezone), pocetka( [a-z]+)? (merenja|radova|gradnje|gradenja|izgradnje|sezone), izgraden*, izgradnj*, godina (gradnje|gradenja), rekonstru*, predaje se
      due( date| on| by)?, edition date, pay(able|ment|ments|s)?, paid, review( date)?, break( date| option)?, option*, notice*, terminated, appli*, request*, born, birth, built, construct*, print*, deliver*, remed*, repair*, return*, rectif*
      fallig*, zahl*, bezahl*, kundig*, antrag*, baubeginn, geboren*, geb, gedruckt, errichtet, saniert, baujahr, begehung*, besichtig*, behoben, mangel*, indexier*, wertsicher*, verlangerungsoption, hauptfalligkeit, einzugs*, ruckgabe
      zapad*, placil*, placa, vlog*, zahtev*, odpoved*, rojen*, zgrajen*, natisnjen*, odprav*, ogled*, rok placila
    `)
  ]
];

/**
 * Meanings compete by position, so "other" has to hold the sums that stand near a rent: costs,
 * taxes, totals, fees. A phrase can also overrule a shorter label inside it: in "zakupnina je
 * bila" the rent label covers 0 to 9, the entry under "other" covers 0 to 17, and the later end
 * wins, so a former rent isn't taken for the present one. A word added to one entry can therefore
 * change what the others yield.
 */
export const rentLabels: [Meaning, RegExp][] = [
  [
    'rent',
    wording(`
      (mesecn* )?(neto )?(zakupnin*|kirij*|najamnin*|stanarin*)( (bez pdv\\S*|iznosi|u iznosu)){0,3}, (iznos|visin*|cen*) zakupa, mesecn* zakup, mesecni iznos
      (monthly |base |basic |minimum |net |fixed |initial |annual |passing ){0,3}rent*( payable| amount)?, rental( fee| amount| price| rate)?, monthly (payment|instal?ment)
      [a-z]*(netto|kalt|grund|haupt|monats|geschaftsraum|wohnungs|raum){0,3}~miet(e|zins)(es)?, [a-z]*(pacht|bestand|miet)~zins(es)?, miete( monatlich)?, monatsmiete
      (mesecn* )?(najemnin*|zakupnin*), cena najema, znesek najema, mesecn* najem
    `)
  ],
  [
    'deposit',
    wording(`
      (garantn* |sigurnosn* )?(depozit*|polog*), kaucij*, jamcevin*, (sredstv*|novcan*) obezbeden*
      (security |rental |rent |cash |lease ){0,3}deposit*, (rent )?bond
      [a-z]*kaution*, [a-z]*sicherheitsleistung*, (miet)?sicherheit*
      varscin*, kavcij*
    `)
  ],
  [
    'other',
    wording(`
      (zakupnin*|kirij*|najemnin*) (je )?(bila|iznosila|znasala), trosk*, komunaln*, odrzavanj*, struj*, vod(a|e|u), grejanj*, pdv*, porez*, ukupno*, zbir*, svega, jednokratn*, kamat*, kazn*, penal*, provizij*, premij*, sum* osiguranja, vrednost*, osnov(a|ica)*, garaz*, parking*, priznaje, uredenj*, investicij*, naknad*, najmanj*, limit*, fransiz*
      service charge*, operating (cost|expense)*, utilit*, vat, tax*, total*, one~off, one~time, interest, penalt*, late (fee|charge|payment)*, fee*, commission, premium*, sum insured, value*, parking, garage, contribution*, damages, fit~out, insurance, limit*, cost*, excess, deductible
      [a-z]*nebenkosten*, [a-z]*kosten*, [a-z]*pauschale*, akonto*, [a-z]*steuer*, ust, mwst, gesamt*, summe*, zusammen, warmmiete, bruttomiete, [a-z]*zinsen, mahngebuhr*, gebuhr*, provision*, [a-z]*pramie*, [a-z]*summe, [a-z]*wert, stellplatz*, garage*, einmalig*, ablose*, investition*, selbstbehalt*, strafe*
      stros*, obratovaln*, ddv, davek*, skupaj, obrest*, kazen*, enkratn*, pristojbin*, premij*, vrednost*, parkirn*, garaz*, zavarovaln* vsot*
    `)
  ]
];

/** The last label in front of a value, and how much stands between the two. */
export function labelBefore(labels: [Meaning, RegExp][], text: string) {
  // The winner so far as a span in `text`, with `to` just behind its last character. It stays
  // undefined if no pattern matches, as with empty text.
  let best: { meaning: Meaning; from: number; to: number } | undefined;
  // All meanings are tried before one is chosen, since a later entry may hold a label nearer to
  // the value. The order of the table decides only where two meanings match exactly the same span:
  // the earlier entry stays.
  for (const [meaning, pattern] of labels) {
    // All matches are needed, not just the first, because the last one stands nearest to the
    // value. `matchAll` throws on a pattern without the global flag, so a hand-written pattern in
    // a table needs it too.
    for (const { index, 0: found } of text.matchAll(pattern)) {
      const to = index + found.length;
      // The label that ends last wins; of two with the same end, the one that starts earlier, as
      // it says more. In "next inspection date" the pattern for "inspected" finds "inspection
      // date" at 5 to 20 and the one for "nextInspection" finds 0 to 20, so the result is the next
      // inspection and not the past one.
      if (!best || to > best.to || (to === best.to && index < best.from)) best = { meaning, from: index, to };
    }
  }
  // Counts the words from the end of the label to the end of `text`; digits, punctuation and
  // single letters don't count. "rent for the flat is" gives 4, which `tell` turns into a trust of
  // 0.9, while 0 to 2 words give 0.97. Capitals and letters with diacritics would break the count,
  // since only a to z make up a word here.
  return best && { ...best, between: text.slice(best.to).match(/[a-z]{2,}/g)?.length ?? 0 };
}

/** A label that follows at once: "1. 9. 2024 predal", "450 EUR na ime depozita". */
export function labelAfter(labels: [Meaning, RegExp][], text: string) {
  // Each meaning offers at most one candidate, its first match, because a later one could only lie
  // further from the value.
  const found = labels.flatMap(([meaning, pattern]) => {
    // `matchAll` works on a copy of the pattern, so the shared global patterns keep their
    // `lastIndex` at rest between calls; `exec` would move it and make the next search start in
    // the middle.
    const match = text.matchAll(pattern).next().value;
    // The label must begin within the first 24 characters, and no joining word may come before it,
    // else it belongs to the next value. " na ime depozita" has its label at 8 and counts; in "
    // and deposit" the "and" rules it out. The joining words of all the languages are checked
    // together, so an English "in" blocks a label as well.
    return match && match.index < 24 && !/\b(i|and|und|in|te|ter)\b/.test(text.slice(0, match.index))
      ? [{ meaning, from: match.index, to: match.index + match[0].length }]
      : [];
  });
  // Mirrors `labelBefore`: the earliest start wins, then the longer match, so " rent deposit" is a
  // deposit (1 to 13) and not a rent (1 to 5). "other" can be returned too, and `tell` ignores it.
  // With no candidates the result is undefined.
  return found.sort((one, other) => one.from - other.from || other.to - one.to)[0];
}

/** What a field is about, told by the labels that people gave it. */
export function meaningOf(labels: [Meaning, RegExp][], names: string[]): Meaning | undefined {
  // The order of `names` is their rank: the first name with a usable label decides, and those
  // behind it aren't read.
  for (const name of names) {
    const found = labelBefore(labels, name);
    // A label counts only if no word follows it in the name: "datum isteka" is an end, but "start
    // date of the project" has three words behind its label and is passed over. "other" doesn't
    // settle the matter either, so that a later name can still give a real meaning.
    if (found && found.meaning !== 'other' && found.between === 0) return found.meaning;
  }
  // Comes after the loop so that a telling name beats a bare one: "datum" followed by "datum
  // isteka" gives "end". The anchors demand that the bare word is the whole name. This fallback
  // doesn't look at `labels`, so it answers "issued" whichever table was passed.
  return names.some((name) => hasWord(/^(datum|date|dana|dne)$/, name)) ? 'issued' : undefined;
}
