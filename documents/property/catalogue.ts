/*
 * Lists the kinds of property papers as data: each entry pairs patterns for titles and typical
 * words with the fields to be read, and each field ranks the meanings that can fill it. The
 * patterns are built once, when the module loads, from word lists in several languages; the
 * inspection kinds put phrases made by two small helpers into theirs, so that "report on …" is
 * spelled out in one place. Field lists that several kinds have in common are constants above the
 * table. The lists after the table work the other way round: they tell offers, bills, drafts,
 * personal papers, articles and titles too bare to name a kind. Nothing here reads a paper, so a
 * change to a word or a field is a change of data alone.
 */
import type { DocumentKeypoint } from '#contract/assurance-settings.ts';
import type { Meaning } from './labels.ts';
import { wording } from './wording.ts';

/**
 * Taken from the table itself, so a kind added there joins this union by itself and a removed one
 * makes the code that names it fail to compile. This rests on `satisfies` at the end of the table:
 * it checks each entry against Kind but keeps the literal keys, 'lease', 'insurance' and so on.
 * With an annotation such as `catalogue: Record<string, Kind>` the union would widen to plain
 * string, and a misspelled key would pass unnoticed. The table stands further down, which does no
 * harm, as a type is resolved without running the code.
 */
export type CatalogueKey = keyof typeof catalogue;

/** What a value is: a date or a sum by the words before it, or a text with rules of its own. */
export type Subject = Exclude<Meaning, 'other'> | 'tenant' | 'number' | 'coverage';

/**
 * One value that a kind of paper should yield. The key names the value, the subjects say which
 * meanings may supply it, and their order is part of the data: in ['handedOver', 'issued',
 * 'signed'] a day of handing over goes before the day of issue, and that before the day of
 * signing. Sorting the subjects or merging them as a set would change which date is preferred. A
 * meaning may serve several fields of different kinds: 'issued' is the first choice for a permit's
 * `issued`, but only a substitute for `inspected` in an inspection report.
 */
export type CatalogueField = {
  /**
   * Unique within the fields of one kind, but not across the table: `issued` stands in both
   * permits and in the land register, `valid_until` in insurance and energy papers. Whoever stores
   * or compares values of several papers needs the kind beside the key. Nor does the key have to
   * match its subject, as `valid_from` is filled by 'start' and `next_inspection` by
   * 'nextInspection'. Renaming a key in a shared list renames it for each kind that uses the list.
   */
  key: string;
  /**
   * The types of the contract, with 'money' put beside them for sums; in this table only the
   * lease's `rent` and `deposit` have it. Unless the contract's own union holds 'money' too, a
   * field can't be handed on as a DocumentKeypoint type before that case is dealt with, and the
   * compiler will say so. The other fields here are 'date' or 'string', and `coverage` is a string
   * although it belongs to an insurance, since it tells what is covered and not for how much.
   */
  data_type: DocumentKeypoint['data_type'] | 'money';
  /** The first one counts most; the next ones stand in for it. */
  subjects: Subject[];
};

/**
 * What tells one kind of paper from the others, and what to read from it. `names` describes what a
 * paper is called, `speaks` the vocabulary of its body, so that a title can be weighed against the
 * text: "lift inspection report" is a name, while "kabin*", "nosivost*" and "tragkraft" are words
 * such a report uses. `names` and `speaks` are required, and an entry without them doesn't
 * compile. `number` is optional and independent of `fields`: insurance has the pattern but no
 * field with the subject 'number', whereas the two permits have such a field and no pattern.
 */
export type Kind = {
  /** How such papers call themselves: official, regional and short names in Serbian, English, German and Slovenian. */
  names: RegExp;
  /** Words of which each such paper has some. */
  speaks: RegExp;
  /** Its number, where it has a name of its own. */
  number?: RegExp;
  /**
   * Several kinds point to the very same array: both permits and the land register to `permit`,
   * the four inspections to `inspection`. Treat the lists as read-only, because a push or an edit
   * made for one kind would show up in the others. Insurance spreads `validity` into a new array,
   * but the two field objects in it remain the shared ones; energy copies the first object to give
   * it other subjects and shares the second. To vary a field for one kind, copy it in the same
   * way.
   */
  fields: CatalogueField[];
};

/**
 * The order of these two entries matters. Insurance takes the list as a whole, but energy picks by
 * position: it copies entry 0, replaces its subjects with 'start', 'issued' and 'signed', and
 * takes entry 1 as it is. Were the two swapped, energy would get a `valid_until` filled from the
 * day of issue, and the compiler wouldn't object, since both have the same type. A third entry
 * would reach insurance by the spread but not energy, which would have to name it.
 */
const validity: CatalogueField[] = [
  { key: 'valid_from', data_type: 'date', subjects: ['start'] },
  { key: 'valid_until', data_type: 'date', subjects: ['end'] }
];
/**
 * Shared by building permits, occupancy permits and land register extracts, so a change for one of
 * them touches all three. The day of signing stands in for the day of issue: a decision that only
 * shows "signed on 13. 5. 2016" can still give 13. 5. 2016 as `issued`, while one that shows both
 * days has the day of issue preferred. There is no field for an end, so a last day of validity
 * written on such a paper has no place among its values.
 */
const permit: CatalogueField[] = [
  { key: 'number', data_type: 'string', subjects: ['number'] },
  { key: 'issued', data_type: 'date', subjects: ['issued', 'signed'] }
];
/**
 * Shared by the fire, lift, electrical and heating inspections. Both fields have a substitute,
 * because reports differ in what they print: one that gives only its day of issue can fill
 * `inspected` with it, and one that says "valid until" instead of naming the next visit can fill
 * `next_inspection` from 'end'. With an inspection on 12 March and a report issued on 15 March, 12
 * March is preferred, as 'inspected' comes first. Turning the order round would move the date to
 * the day the report was written.
 */
const inspection: CatalogueField[] = [
  { key: 'inspected', data_type: 'date', subjects: ['inspected', 'issued'] },
  { key: 'next_inspection', data_type: 'date', subjects: ['nextInspection', 'end'] }
];

/** "Zapisnik o redovnom pregledu …", "Periodic inspection report", "Prüfprotokoll", "Poročilo o pregledu". */
const reportOn = (things: string) =>
  `(zapisnik*|izvestaj*|izvjestaj*|nalaz*|isprav*|potvrd*|uveren*|sertifikat*|porocil*|potrdil*|poslovnik*) o( [a-z/]+){0,6} (${things})`;
/** "Befund über die regelmäßige Überprüfung eines Aufzuges" */
const germanReportOn = (things: string) =>
  `[a-z]*(protokoll|bericht|befund|bescheinigung|nachweis)( [a-z]+){0,5} (${things})`;

/** The kinds of papers that property has everywhere. A portfolio's own kinds add their names and labels to them. */
export const catalogue = {
  lease: {
    names: wording(`
      ugovor* o( [a-z]+)? (pod)?zakupu, ugovor* o( [a-z]+)? (pod)?najmu, zakupn* ugovor*, ugovor* o (davanju|izdavanju)( [a-z]+){0,3} (u|pod) zakup
      ugovor* o (izdavanju|iznajmljivanju)( poslovnog| stambenog)? (stana|kuce|lokala|prostora|objekta)
      (lease|tenancy|rental|letting|sublease|occupancy) (agreement|contract|deed), agreement (of|for|to) (the )?(lease|rent*), deed of lease, contract of lease, (commercial|residential|office|retail|ground|sub|building|apartment|warehouse|industrial|shop)~lease, assured shorthold tenancy*, lease
      [a-z]*mietvertr[a-z]*, [a-z]*pachtvertr[a-z]*, [a-z]*bestandvertr[a-z]*, mietvereinbarung
      (pod)?najemn* pogodb*, pogodb* o( [a-z]+)? (pod)?najemu, pogodb* o oddaji( [a-z]+){0,3} v najem, zakupn* pogodb*
    `),
    speaks: wording(`
      zakupodav*, zakupac, zakupc*, zakupnin*, najmodav*, kirij*
      landlord*, tenant*, lessor*, lessee*, premises, demised, rent
      vermieter*, mieter*, [a-z]*mietzins*, miete, mietgegenstand*, mietobjekt*, verpachter*, pachter*
      najemodajal*, najemnik*, najemnic*, najemnin*
    `),
    fields: [
      { key: 'tenant', data_type: 'string', subjects: ['tenant'] },
      { key: 'start', data_type: 'date', subjects: ['start'] },
      { key: 'end', data_type: 'date', subjects: ['end'] },
      { key: 'rent', data_type: 'money', subjects: ['rent'] },
      { key: 'deposit', data_type: 'money', subjects: ['deposit'] }
    ]
  },
  insurance: {
    names: wording(`
      poli[sc]* (o|za )?osiguranj*, poli[sc]*( [a-z]+){1,3} osiguranj*, (osiguranje|osiguranja)( [a-z]+){0,4} poli[sc]*, poli[sc]*( domacinstva)?( broj| br), list pokrica, potvrd* o osiguranju, ugovor* o osiguranju
      ([a-z]+ )?insurance( [a-z]+)? (policy|certificate|schedule), certificate of( [a-z]+){0,2} insurance, evidence of( [a-z]+){0,2} insurance, policy (schedule|declarations|certificate), schedule of insurance, insurance schedule, cover note, (property|building|buildings|home|homeowners|landlord|fire|commercial)( [a-z]+)? policy, declarations( page)?
      [a-z]*versicherungs~(poli[zc]*|schein*|urkunde|bestatigung|nachweis), poli(zz|c)e*, versicherungsvertrag*, [a-z]*gebaudeversicherung, nachtrag zur? [a-z]*poli[zc]*
      zavarovaln* polic*, polic*( [a-z]+){0,3} zavarovanj*, zavarovanje( [a-z]+){0,3} polic*, polic*( st|a st), potrdilo o zavarovanju
    `),
    speaks: wording(`
      osiguran*, ugovarac*, premij*, sum* osiguranja, svot* osiguranja, franciz*, fransiz*, rizi*
      insured, insurer, underwrit*, premium*, deductible, excess, sum insured, peril*, cover, coverage
      versicherungsnehmer*, versicherer*, [a-z]*versicherungssumme*, [a-z]*pramie*, selbstbehalt*, deckung*, versichert*
      zavarovan*, zavaroval*, odbitn*, kritj*
    `),
    number: wording(`
      (broj|br) polise, polis* (broj|br), broj police, serija i broj
      policy (number|no|nr), certificate (number|no)
      versicherungsschein~(nr|nummer), versicherungs~(nr|nummer), poli(zz|c)en?~(nr|nummer)
      (stevilka|st) police, polic* st
    `),
    fields: [...validity, { key: 'coverage', data_type: 'string', subjects: ['coverage'] }]
  },
  energy: {
    names: wording(`
      energetsk* (pasos*|sertifikat*|certifikat*|iskaznic*), sertifikat* o energetskim svojstvima, certifikat* o energetskim svojstvima, energetskom pasosu
      energy (performance )?(certificate|pass|passport|rating certificate), epc, certificate of energy performance, building energy rating
      energie~ausweis*, energie~pass, energie~zertifikat
      energetsk* izkaznic*, energetsk* certifikat*
    `),
    speaks: wording(`
      energetsk* razred*, energetsk* svojst*, finaln* energij*, primarn* energij*, grejanj*, kwh*, co2, omotac*
      energy (rating|efficiency|class|performance|use), primary energy, heating, emission*
      hwb*, fgee, endenergie*, primarenerg*, heizwarmebedarf*, energiekennwert*, energiebedarf*, energieeffizienz*, warmeschutz
      razred, dovedena energija, potrebna toplota, ogrevanj*, izkaznic*
    `),
    // None tells a day on which it begins to hold but that of its issue, nor what it covers.
    fields: [{ ...validity[0]!, subjects: ['start', 'issued', 'signed'] }, validity[1]!]
  },
  building_permit: {
    names: wording(`
      grade(vinsk|vn)* dozvol*, resenj* o gradevinskoj dozvoli, odobrenj* (za|o)( izvodenj*)? (izgradnj*|gradnj*|gradenj*|gradevinskih radova), lokacijsk* odobrenj* za gradnju, resenj* o odobrenju( [a-z]+){0,2} (izgradnje|gradenja|radova)
      (building|construction) (permit|consent|licence|license), permit to build
      baubewilligung*, baugenehmigung*, baubescheid*, bauschein*, baufreigabe*
      gradben* dovoljenj*
    `),
    speaks: wording(`
      investitor*, gradenj*, izgradnj*, gradi, katastarsk*, parcel*, projekt*, lokacijsk*
      applicant, construction, parcel, plot, zoning, works
      bauwerber*, bauvorhaben*, bauherr*, grundstuck*, bauordnung*, bauplatz*, einreichplan*
      gradnj*, parcel*, investitor*, dokumentacij*
    `),
    fields: permit
  },
  occupancy_permit: {
    names: wording(`
      upotrebn* dozvol*, uporabn* dozvol*, dozvol* za upotrebu, odobrenj* za upotrebu, resenj* o upotrebnoj dozvoli, (upotreba|koriscenje)( [a-z-]+){0,2} (objekta|zgrade)
      (occupancy|use|occupation) (permit|certificate|licence), certificate of (occupancy|completion|fitness), completion certificate
      benutzungs~(bewilligung|genehmigung)*, nutzungs~(bewilligung|genehmigung)*, bezugs~(bewilligung|genehmigung)*, fertigstellungs~(anzeige|bescheid), schlussabnahme*
      uporabn* dovoljenj*
    `),
    speaks: wording(`
      tehnick* pregled*, upotreb*, objek*, izgraden*, komisij*, investitor*, gradevinsk*
      occup*, building, final inspection, use, storey*
      fertigstellung*, benutzung*, bewilligt*, bauwerk*, gebaude*, bauvorhaben*
      tehnicn* pregled*, uporab*, objekt*, stavb*, investitor*
    `),
    fields: permit
  },
  fire_inspection: {
    names: wording(`
      ${reportOn('pozar*|protivpozar*|vatrogas*|hidrant*|gasenj*|aparat*|pp aparat*|gasiln*|gasilnik*|pozarn*')}, strucn* nalaz* o( [a-z]+){0,3} (hidrant*|pozar*), kontrola( [a-z]+){0,3} (pozar*|hidrant*), servis pp aparata, pozarn* pregled*, pregled* (gasiln*|hidrant*|gasilnik*)
      fire( [a-z]+){0,3} (inspection|service|test|safety|maintenance|risk)( [a-z]+){0,2}( report| certificate| record| assessment)?, (sprinkler|hydrant|smoke alarm)( [a-z]+){0,2} (inspection|test|service)
      brandschutz~(prufung|prufbericht|protokoll|bericht|uberprufung|kontrolle|befund)*, (uber)?prufung( [a-z]+){0,2} (feuerloscher*|loschgerat*|brandmelde*|hydrant*), brandverhutungsschau*, brandschau*, feuerbeschau*, feuerloscher*( [a-z]+)? ?(prufung|prufprotokoll|wartung|uberprufung|protokoll)*, ${germanReportOn('feuerloscher*|brand[a-z]*|hydrant*|loschanlage*')}
    `),
    speaks: wording(`
      aparat*, hidrant*, pozar*, gasenj*, dojav*, extinguisher*, sprinkler*, alarm*, hydrant*, escape, feuerloscher*, brand[a-z]*, loschmittel*, fluchtweg*, gasiln*, prah
    `),
    fields: inspection
  },
  lift_inspection: {
    names: wording(`
      ${reportOn('lift*|dvigal*')}, (redovan|periodicni|vanredni) pregled lift*, pregled* dvigal*
      (lift|elevator)( [a-z]+){0,2} (inspection|examination|certificate|service)( report| certificate)?, thorough examination of( [a-z]+){0,2} lift*
      aufzugs?~(prufung|prufbericht|prufbuch|uberprufung|befund|wartung)*, ${germanReportOn('aufzug*|lift*')}
    `),
    speaks: wording(
      `lift*, kabin*, nosivost*, elevator*, load, car, aufzug*, tragkraft, fahrkorb*, dvigal*, nosilnost*`
    ),
    fields: inspection
  },
  electrical_inspection: {
    names: wording(`
      ${reportOn('elektri*|elektro*|uzemljenj*|gromobran*|strelovod*|ozemljit*')}, strucn* nalaz* o( [a-z]+){0,3} (elektri*|gromobran*|uzemljenj*), pregled* (elektri*|strelovod*)( [a-z]+)?, meritve( [a-z]+){0,2} (instalacij|strelovod*)
      electrical( [a-z]+){0,2} (inspection|condition|safety|test)( [a-z]+)?( report| certificate)?, eicr, lightning protection( [a-z]+)? (inspection|test|report)
      elektro~(befund|prufung|prufprotokoll|uberprufung)*, e~check, anlagenbuch, blitzschutz~(prufung|befund|prufprotokoll|protokoll)*, ${germanReportOn('elektr*|blitzschutz*')}
    `),
    speaks: wording(
      `instalacij*, otpor*, uzemljenj*, napon*, earth*, circuit*, insulation, rcd, installation, widerstand*, schutzleiter*, stromkreis*, erdung*, upornost*, ozemljit*`
    ),
    fields: inspection
  },
  heating_inspection: {
    names: wording(`
      ${reportOn('dimnja*|dimni*|kotl*|gasn*|kotlarnic*|plinsk*|kuriln*')}, dimnicarsk* (nalaz*|uveren*|zapisnik*), dimnikarsk* (porocil*|zapisnik*|pregled*)
      (gas|boiler|chimney|heating)( [a-z]+){0,2} (inspection|safety|service|sweeping)( [a-z]+)?( record| report| certificate)?, landlord gas safety record
      rauchfang~(befund|kehrerbefund)*, feuerstatten~(bescheid|schau|befund)*, (heizungs|gas|kessel|thermen?)~(prufung|wartung|befund|uberprufung|prufprotokoll)*, ${germanReportOn('gas(anlage|gerat|therme)*|heizungsanlage*|feuerstatte*|rauchfang*|kamin*')}
    `),
    speaks: wording(
      `dimnj*, kotao, kotl*, gas*, gorionik*, flue, boiler*, appliance*, chimney*, burner*, kamin*, kessel*, abgas*, therme*, brenner*, dimni*, kuriln*, emisij*`
    ),
    fields: inspection
  },
  handover: {
    names: wording(`
      zapisnik* o( izvrsenoj)? (primopredaj*|predaj*|preuzimanj*|prijemu i predaji), primopredajn* zapisnik*, primopredaj* (stana|lokala|prostora|objekta|nekretnine|nepokretnosti)
      hand~over (record|protocol|certificate|report|minutes|form|sheet), (handing|taking)~over (protocol|certificate|record), (check~in|move~in|check~out|move~out) (report|inspection|inventory|checklist), inventory and schedule of condition, schedule of condition
      [a-z]*(ubergabe|ubernahme|ruckgabe|abnahme)~(protokoll|bestatigung|niederschrift)*, protokoll( [a-z]+){0,3} (ubergabe|ubernahme|ruckgabe|wohnungsubergabe)
      primopredajn* zapisnik*, (prevzemn*|predajn*) zapisnik*, zapisnik* o (primopredaj*|prevzem*|predaj*|izrocitv*)
    `),
    speaks: wording(`
      kljuc*, brojil*, stanj*, predaj*, prima, primedb*, ostecenj*, keys, meter*, reading*, condition, tenant, schlussel*, zahlerstand*, zahler*, mangel, ubergeber*, ubernehmer*, stevc*, stevec*, prevzem*, izroc*
    `),
    fields: [{ key: 'handed_over', data_type: 'date', subjects: ['handedOver', 'issued', 'signed'] }]
  },
  land_register: {
    names: wording(`
      (izvod* |prepis* )?(iz )?list* nepokretnosti, izvod* iz( [a-z]+){0,3} katastr*, vlasnick* list*, zemljisno~knjizn* (izvad*|izvod*|ulozak|izvat*), posjedovn* list*, zk (izvadak|ulozak)
      land (register|registry)( extract| certificate| title| excerpt)?, title (register|certificate|extract), official copy of( the)? register( of title)?, register of title, certificate of title, extract from the( [a-z]+)? (land|real estate|property) (register|registry|cadastre)
      grundbuch, grundbuchs?~(auszug|abschrift|blatt|ausdruck)*, auszug aus dem (grundbuch|hauptbuch|liegenschaft[a-z]*)
      zemljisko~knjizn* (izpis*|izpisek), (redni |zgodovinski )?izpis* iz zemljiske knjige, zemljiskoknjizn* izpis*
    `),
    speaks: wording(`
      parcel*, teret*, svojin*, imalac, imaoc*, udeo, udio, hipotek*, katastar*, povrsin*, folio, proprietor*, owner*, mortgage*, encumbr*, freehold, einlagezahl, ez, gst, grundstuck*, eigentum*, anteil*, belastung*, lastnik*, delez*, zaznamb*, vknjiz*
    `),
    number: wording(`
      (list* nepokretnosti|lista|ln|uloska|ulozak) (broj|br), broj lista( nepokretnosti)?, list nepokretnosti, broj (zk )?uloska
      title (number|no), folio( number| no)?, extract (number|no)
      einlagezahl, ez, grundbuchblatt( nr| nummer)?, blatt( nr| nummer)?
      (stevilka|st) (vlozka|izpiska), vlozek( st)?
    `),
    fields: permit
  }
} satisfies Record<string, Kind>;

/** Papers that speak of the others and prove nothing: offers, bills, requests, letters, minutes, notices and drafts. */
export const proofless = wording(`
  ponud*, upit*, predracun*, profaktur*, fakturn*, faktur*, racun (broj|br|za|st)*, racun, zahtev*, zahtjev*, prijav*, predmet:, zapisnik* sa, zapisnik* (sednic*|skupstin*), otkaz*, raskid*, sporazum* o raskidu, obavestenj*, obavjestenj*, opomen*, sporazum* o (otplati|izmirenju|poravnanju|dugu)*, poravnanj*, podsetnik*, opst* uslov*, posebn* uslov*, uslov* (za )?osiguranj*, nacrt*, predlog*, predugovor*, punomoc*, ovlascenj*, storno*, stornir*, ponistenj*, polis*( [a-z]+){0,5} (vozil*|automobil*|kask*|zdravstven*|zivotn*|nezgod*|putn*|transport*), (putn*|zdravstven*|zivotn*|kasko|auto) osiguranj*, zelen* kart*, spisak*, pregled* (svih )?(ugovora|zakupa|polisa), popis*, kontroln* list*, uputstv*, dopis*, potvrda o (prijemu|uplati|placanju)*, upitnik*, procen*, ugovor* o (odrzavanju|upravljanju|posredovanju|kupoprodaji|prodaji|delu|kreditu|uslugama|izvodenju|gradenju), resenj* o porezu*, zalb*, cenovnik*, izjav*, informacij*, vodic*, vesti
  cancellation*, (motor|car|vehicle|fleet|travel|health|medical|life|marine|cargo)( [a-z]+){0,2} (insurance|policy|cover)*, offer*, enquir*, inquir*, quot*, proposal*, estimate*, invoice*, bill, receipt*, request*, application*, subject:, re:, minutes*, termination*, notice*, reminder*, (general |special )?terms*, (general |special )?conditions*, draft*, template*, specimen*, sample*, power of attorney, checklist*, list of*, guide*, instructions*, claim*, questionnaire*, valuation*, appraisal*, letter of intent, heads of terms, maintenance (agreement|contract), management (agreement|contract), (sale|purchase)[a-z ]* (agreement|contract), agenda*, newsletter*, how to*, what is*, information*
  [a-z]*storno*, stornierung*, (kfz|kraftfahrzeug|auto|kranken|lebens|unfall|reise|rechtsschutz)[a-z-]*versicherung[a-z]*, [a-z]*angebot*, [a-z]*offert*, [a-z]*anfrage*, kostenvoranschlag*, [a-z]*rechnung*, [a-z]*vorschreibung*, antrag*, [a-z]*antrag, ansuchen*, betreff:, betrifft:, [a-z]*kundigung*, [a-z]*mahnung*, erinnerung*, [a-z]*bedingungen*, entwurf*, muster*, [a-z]*vollmacht*, checkliste*, merkblatt*, [a-z]*anleitung*, schaden(meldung|anzeige|smeldung)*, kaufvertrag*, [a-z]*wartungsvertrag*, verwaltungsvertrag*, maklervertrag*, protokoll der*, niederschrift*, tagesordnung*, einladung*, [a-z]*gutachten*, information*, ratgeber*, vorvertrag*, mietanbot*
  preklic*, polic*( [a-z]+){0,5} (vozil*|avtomobil*|zdravstven*|zivljenjsk*|nezgodn*|potovaln*), (avtomobilsk*|zdravstven*|zivljenjsk*|nezgodn*|potovaln*) zavarovanj*, ponudb*, povprasevanj*, predracun*, racun*, zahtev*, vlog*, prosnj*, zadeva:, zapisnik* (sestank*|zbor*|sej*|s sej*|z zbora), odpoved*, obvestil*, opomin*, splosn* pogoj*, osnutek*, vzorec*, predpogodb*, pooblastil*, seznam*, navodil*, prijav* skod*, cenitev*, kupoprodajn*, prodajn* pogodb*, pogodb* o (vzdrzevanju|upravljanju), vabil*
`);

/** Papers of people that leases name, with days of their own. */
export const personalPapers = wording(`
  pasos*, licn* kart*, lk, vozack* dozvol*, viz(a|e|u), boravk*, boravisn*
  passport*, visa, identity card*, id card*, driving licence*, residence permit*
  reisepass*, [a-z]*personalausweis*, aufenthalt*, fuhrerschein*
  potn* list*, osebn* izkaznic*, vozniska dovoljenj*
`);

/** They stand above a title, or across a page: what follows isn't agreed yet, or no longer holds. */
export const draftMarks = wording(`
  nacrt, radna verzija, predlog, uzorak, specimen, storn(o|irano), ponisten(o|a), nevazec(e|a|i), nije za upotrebu
  draft*, not for use, sample, void, cancelled, superseded
  entwurf*, muster, unverbindlich*, storniert, ungultig
  osnutek, vzorec, preklican(o|a), neveljavn(o|a)
`);

/** Articles and samples carry the names of papers in their titles. */
export const aboutPapers =
  /\?|\b(sta je|sta su|kako|sve sto|primer\S*|obrazac|what is|what are|how to|why|guide|template|sample|explained|was ist|wie|warum|muster|vorlage|ratgeber|kaj je|kako|vzorec|predloga)\b/;

/** Titles that don't say what is decided or confirmed; the sentence below them does. */
export const bareTitles = wording(`
  resenj*, rjesenj*, odluk*, odobrenj*, dozvol*, uveren*, potvrd*, decision, permit, certificate, bescheid*, bewilligung*, genehmigung*, bescheinigung*, odlocb*, dovoljenj*, potrdil*, sklep*
`);
