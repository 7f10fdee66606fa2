/*
 * Sets up a sample landlord: a company with two members, a drive folder of generated PDFs, a
 * portfolio of buildings, units and leases, and an active checklist. The database work is split
 * into three transactions, with the asynchronous storing and reading of files between them. The
 * papers are looked through and read before the last transaction, which confirms links and values,
 * shares out issues and clears the queue. Most dates are counted in days from the given time, so
 * the same papers stay expired or close to expiry whenever the sample is made.
 */
import { v7 as newId } from 'uuid';
import type { EntityFacts } from '#contract/asset-assurance.ts';
import { drivePermission } from '#contract/drive.ts';
import type { PortfolioRequirement } from '#contract/assurance-rulebooks.ts';
import type { EntityType } from '#domain/property-places.ts';
import { requirementCatalogue } from '#domain/property-requirements.ts';
import papers from '../../interface/messages/propertyPapers.json' with { type: 'json' };
import { addMemberWith } from '../company/system-roles.ts';
import { addCompany } from '../company/creation.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import type { Service } from '../core/service.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { findNode, visitOf } from '../drive/nodes.ts';
import { pdfFile } from '../drive/sample-files.ts';
import { keepText } from '../drive/texts.ts';
import { insertNode, placeOf } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { dueOn, noteIssueEvent, recount, refreshPlace } from './checking.ts';
import { insertEntity } from './entities.ts';
import { readWaiting } from './papers.ts';
import { addPortfolio } from './portfolios.ts';
import { decideLink } from './reviews.ts';
import type { PortfolioRow } from './store.ts';
import { decide, listClaims } from './values.ts';
import { lookThrough } from './watching.ts';

/**
 * Fills in every fact as empty or null, then lets the given ones win because they are spread last.
 */
const facts = (name: string, more: Partial<EntityFacts> = {}): EntityFacts => ({
  display_name: name,
  reference: '',
  registry_reference: '',
  unit_reference: '',
  asset_class: '',
  address_line: '',
  postal_code: '',
  city: '',
  country_code: '',
  latitude: null,
  longitude: null,
  valid_from: null,
  valid_to: null,
  ...more
});

/**
 * A tree: what lies in inside becomes a child of the place when addPlaces walks it.
 */
type Place = { type: EntityType; facts: EntityFacts; inside?: Place[] };
const building = (
  name: string,
  reference: string,
  [line, code, city, latitude, longitude]: [string, string, string, number, number],
  assetClass: string,
  inside: Place[] = []
): Place => ({
  type: 'building',
  facts: facts(name, {
    reference,
    asset_class: assetClass,
    address_line: line,
    postal_code: code,
    city,
    country_code: 'RS',
    latitude,
    longitude,
    valid_from: '2019-09-04'
  }),
  inside
});
/**
 * A unit without a lease gets an empty list, as Kancelarija 102 does. The lease's reference is the
 * contract number that its paper in listPapers carries.
 */
const unit = (name: string, number: string, lease?: [name: string, reference: string]): Place => ({
  type: 'unit',
  facts: facts(name, { unit_reference: number }),
  inside: lease ? [{ type: 'lease', facts: facts(lease[0], { reference: lease[1] }) }] : []
});

/**
 * Names, addresses and contract numbers here are repeated in the texts of listPapers, and
 * confirmValues picks places by their display name. A change here has to be carried over to both.
 */
const places: Place[] = [
  building(
    'Bulevar 12',
    'BG-001',
    ['Bulevar despota Stefana 12', '11000', 'Beograd', 44.8163, 20.4712],
    'Poslovna zgrada',
    [
      unit('Lokal 1', 'L1', ['Knjižara Čigra', 'ZAK-2024/011']),
      unit('Lokal 2', 'L2', ['Pekara Žito i so', 'ZAK-2023/022']),
      unit('Kancelarija 101', '101', ['Studio Kalem', 'ZAK-2025/004']),
      unit('Kancelarija 102', '102')
    ]
  ),
  building('Magacin Pančevo', 'PA-002', ['Luka Dunav 5', '26000', 'Pančevo', 44.8594, 20.6402], 'Magacin'),
  building('Hala Šimanovci', 'SI-003', ['Industrijska 18', '22310', 'Šimanovci', 44.8741, 20.0916], 'Hala', [
    unit('Hala A', 'A')
  ]),
  building(
    'Glavna 22',
    'ZE-004',
    ['Glavna 22', '11080', 'Zemun', 44.8438, 20.4094],
    'Stambeno-poslovna zgrada'
  ),
  building('Kej 41', 'ZE-005', ['Kej oslobođenja 41', '11080', 'Zemun', 44.8462, 20.4155], 'Stambena zgrada')
];

/** Papers of a landlord at work: one policy has run out, one certificate and one lease end soon. */
function listPapers(now: string) {
  // Turns an offset in days into a date as the papers print it: 2026-03-07 becomes "07.03.2026.",
  // final dot included. That is why the lease and certificate lines that end in a date add no dot
  // themselves.
  const day = (inDays: number) =>
    `${dayOf(new Date(Date.parse(now) + inDays * dayLength).toISOString())
      .split('-')
      .reverse()
      .join('.')}.`;
  const policy = (number: string, place: string, from: number, until: number) => [
    'Polisa osiguranja imovine',
    `Broj polise: ${number}`,
    'Osiguravač: Štit osiguranje a.d.o.',
    'Osiguranik: Lipov gaj nekretnine d.o.o., Cara Dušana 8, 11080 Zemun',
    `Osigurani objekat: ${place}`,
    `Osiguranje traje od ${day(from)} do ${day(until)} u 24:00 časa.`,
    'Pokriće: požar i dopunske opasnosti, izliv vode'
  ];
  const certificate = (number: string, place: string, from: number, until: number) => [
    'Energetski pasoš zgrade',
    `Registarski broj: ${number}`,
    `Zgrada: ${place}`,
    'Energetski razred: C',
    `Datum izdavanja: ${day(from)}`,
    `Rok važenja: ${day(until)}`
  ];
  // Rent and deposit arrive as formatted text and are printed unchanged. In each lease below the
  // deposit is two months' rent, such as 1.580,00 and 3.160,00.
  const lease = (
    number: string,
    tenant: string,
    place: string,
    from: number,
    until: number,
    rent: string,
    deposit: string
  ) => [
    'Ugovor o zakupu poslovnog prostora',
    `Broj ugovora: ${number}`,
    'Zakupodavac: Lipov gaj nekretnine d.o.o., Cara Dušana 8, 11080 Zemun',
    `Zakupac: ${tenant}`,
    `Predmet zakupa je ${place}.`,
    `Zakup počinje ${day(from)} i traje do ${day(until)}`,
    `Zakupnina iznosi ${rent} EUR mesečno.`,
    `Depozit iznosi ${deposit} EUR.`
  ];
  const boulevard = 'Bulevar despota Stefana 12, 11000 Beograd';
  const harbour = 'Luka Dunav 5, 26000 Pančevo';
  const hall = 'Industrijska 18, 22310 Šimanovci';
  // The keys become the file names in the drive. Offsets are from today: -368 to -3 is a policy
  // that ended three days ago, and 5 and 8 are the certificate and the lease about to end. The new
  // policy for Bulevar 12 starts at 245, the day on which the current one ends. The annex for
  // lokal 2 states a rent of 1.150,00 against 1.200,00 in its lease, and the occupancy permit has
  // a fixed date and no end.
  return {
    'Polisa 2025, Magacin Pančevo.pdf': policy('OS-25-4410', harbour, -368, -3),
    'Polisa, Bulevar 12.pdf': policy('OS-26-0871', boulevard, -120, 245),
    'Nova polisa, Bulevar 12.pdf': policy('OS-27-0112', boulevard, 245, 610),
    'Polisa, Hala Šimanovci.pdf': policy('OS-26-3302', hall, -60, 305),
    'Energetski pasoš, Bulevar 12.pdf': certificate('EP-17-20418', boulevard, -3645, 5),
    'Energetski pasoš, Glavna 22.pdf': certificate('EP-22-10418', 'Glavna 22, 11080 Zemun', -1300, 2352),
    'Ugovor o zakupu, lokal 1.pdf': lease(
      'ZAK-2024/011',
      'Knjižara Čigra d.o.o.',
      `lokal 1 u zgradi ${boulevard}`,
      -700,
      395,
      '1.580,00',
      '3.160,00'
    ),
    'Ugovor o zakupu, lokal 2.pdf': lease(
      'ZAK-2023/022',
      'Pekara Žito i so d.o.o.',
      `lokal 2 u zgradi ${boulevard}`,
      -1186,
      639,
      '1.200,00',
      '2.400,00'
    ),
    'Aneks 1, lokal 2.pdf': [
      'Aneks 1 ugovora o zakupu poslovnog prostora',
      'Broj ugovora: ZAK-2023/022',
      'Zakupac: Pekara Žito i so d.o.o.',
      `Ovim aneksom menja se ugovor o zakupu lokala 2 u zgradi ${boulevard}.`,
      'Zakupnina iznosi 1.150,00 EUR mesečno.'
    ],
    'Ugovor o zakupu, kancelarija 101.pdf': lease(
      'ZAK-2025/004',
      'Studio Kalem d.o.o.',
      `kancelarija 101 u zgradi ${boulevard}`,
      -722,
      8,
      '800,00',
      '1.600,00'
    ),
    'Upotrebna dozvola, Hala Šimanovci.pdf': [
      'Rešenje o upotrebnoj dozvoli',
      'Broj: 351-214/2011-IV',
      'Datum: 12.05.2011.',
      `Odobrava se upotreba objekta ${hall}.`
    ]
  };
}

/**
 * Each key must exist in requirementCatalogue, since requirementOf reads the entry without
 * checking that it was found. The order here is the order of the requirements in the stored
 * checklist.
 */
const checklist = ['insurance', 'energy', 'occupancy_permit', 'lease', 'lease_end', 'rent'];

function requirementOf(key: string): PortfolioRequirement {
  const entry = requirementCatalogue.find((one) => one.key === key)!;
  // The labels for lease_end and rent come from the field names, the others from the paper types.
  // The cast below hides a missing key from the type checker, so a new checklist key without a
  // text here would fail when its label is read.
  const texts = { ...papers.types, lease_end: papers.fields.end, rent: papers.fields.rent };
  return {
    requirement_type: entry.kind === 'document' ? 'document' : 'value',
    field_key: entry.field_key,
    data_type: entry.data_type,
    document_category: entry.document_category,
    document_link_role: '',
    label: texts[key as keyof typeof texts].sr,
    entity_types: entry.entity_types,
    deadline_obligation_type: entry.deadline_obligation_type,
    expiry_warning_days: entry.expiry_warning_days
  };
}

/** A company that lives on its buildings, and opens on them. */
export async function addSampleLandlord(service: Service, now: string) {
  const { db, files } = service;
  // Both users must already exist: the assertion only quiets the type checker, and a missing one
  // fails as soon as its id is read.
  const find = (username: string) =>
    db.one<User>('SELECT * FROM users WHERE username = :username', { username })!;
  const [zoran, jelena] = [find('zoran.stojic'), find('jelena.peric')];
  // The company and its members are committed on their own, before any file is made, because the
  // steps after it are asynchronous and need the company's id.
  const companyId = db.transaction(() => {
    const id = addCompany(
      db,
      {
        name: 'Lipov gaj nekretnine d.o.o.',
        pib: '112304583',
        mb: '',
        address: 'Cara Dušana 8',
        city: 'Zemun',
        zip: '11080',
        country: 'RS'
      },
      now
    );
    // json('true') makes SQLite store a JSON boolean, where a plain true would be stored as the
    // number 1. Only this one key is set, so the other modules keep their values.
    db.run(
      "UPDATE companies SET modules = json_set(modules, '$.asset_assurance', json('true')) WHERE id = :id",
      { id }
    );
    // The first member holds '*', which mayAnswerFor demands for a whole company. The second has
    // only the two rights for this module and therefore gets a grant on the folder below.
    addMemberWith(db, id, zoran.id, ['*'], now);
    addMemberWith(db, id, jelena.id, ['asset-assurance-read', 'asset-assurance-manage'], now);
    return id;
  });
  const visit = visitOf({ db, caller: { kind: 'person', user: zoran, sessionId: '' }, now });
  // The PDFs are made and stored first, and the rows that point to them are written in one
  // transaction within the same storeDuring call. Promise.all keeps the order of listPapers, so
  // the files are inserted in that order.
  const portfolio = await files.storeDuring(async (store) => {
    const stored = await Promise.all(
      Object.entries(listPapers(now)).map(async ([name, lines]) => {
        const { bytes, text } = await pdfFile(lines);
        return { name, text, ...(await store(bytes)) };
      })
    );
    return db.transaction(() => {
      // Takes the first workspace that is not a system one. The new company must have one by now,
      // as the result is used unchecked.
      const { root_id: rootId } = listWorkspaces(db, companyId).find(({ is_system: isSystem }) => !isSystem)!;
      const folder = insertNode(visit, placeOf(findNode(visit, rootId)), { name: 'Nekretnine' });
      const { read, write } = drivePermission;
      // Both read and write are given, and for the children too, because mayAnswerFor asks for
      // both bits on what lies in a folder.
      db.insert('drive_grants', {
        ...{ id: newId(), node_id: folder, user_id: jelena.id, created_at: now },
        ...{ mask: read | write, with_children: true }
      });
      for (const { name, text, hash, size } of stored) {
        const target = placeOf(findNode(visit, folder));
        const id = insertNode(visit, target, { name, mime_type: mimeTypeOf(name) }, { hash, size });
        // The text that came with the generated PDF is kept as ready at once, so it is there
        // before the papers are read.
        keepText(db, { id, name }, { status: 'ready', text });
      }
      const id = addPortfolio(
        db,
        {
          companyId,
          name: 'Beograd i okolina',
          country: 'RS',
          currency: 'EUR',
          folderId: folder,
          userId: zoran.id
        },
        now
      );
      const row = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', { id })!;
      addPlaces(db, row, places);
      // Written directly as an active first version, past the draft and apply requests and the
      // checks they make. It has to be in place before the files are looked through below.
      db.insert('rulebooks', {
        id: newId(),
        company_id: companyId,
        book: newId(),
        name: 'Osnovno',
        country_code: 'RS',
        status: 'active',
        number: 1,
        requirements: JSON.stringify(checklist.map(requirementOf)),
        approved_at: now,
        created_at: now,
        updated_at: now
      });
      return row;
    });
  });
  // These two are awaited in turn, and outside a transaction. beginReviewing works with the links,
  // fields and issues that it finds in the database, so it must not start before they finish.
  await lookThrough(service, portfolio.id, 'new_files');
  await readWaiting(service, companyId);
  // Queued jobs are deleted after the reviewing, so that any queued by its steps go too. Jobs in
  // another status are left alone.
  db.transaction(() => {
    beginReviewing(db, portfolio, { zoran, jelena }, now);
    // All that they would do is done.
    db.run("DELETE FROM jobs WHERE company_id = :companyId AND status = 'queued'", { companyId });
    db.update('portfolios', portfolio.id, { checked_at: now });
  });
}

/**
 * Inserts each place before what lies inside it, since the children need its id as their parent.
 */
function addPlaces(
  db: Database,
  portfolio: PortfolioRow,
  list: Place[],
  parent?: { id: string; building_id: string }
) {
  for (const place of list) {
    const id = insertEntity(db, portfolio, {
      type: place.type,
      parent,
      facts: place.facts,
      namer: null
    });
    // A place without a parent counts as its own building, and its id is passed down unchanged.
    // Lokal 1 gets Bulevar 12 as parent and building; the lease in it gets Lokal 1 as parent but
    // still Bulevar 12 as building.
    addPlaces(db, portfolio, place.inside ?? [], { id, building_id: parent?.building_id ?? id });
  }
}

/** What was read in the papers of most places; the others still wait for somebody. */
function confirmValues(db: Database, portfolio: PortfolioRow, user: User, now: string) {
  // AND binds tighter than OR, so the insurance coverage is held back for Bulevar 12 alone. The
  // last condition leaves the rent of Studio Kalem open. Fields in any other state are not
  // touched.
  const fields = db.all<{ entity_id: string; field_key: string; value_id: string; version: number }>(
    `SELECT f.* FROM portfolio_fields f JOIN portfolio_entities e ON e.id = f.entity_id
     WHERE f.portfolio_id = :id AND f.state IN ('provisional', 'needs_review')
       AND (display_name IN ('Knjižara Čigra', 'Studio Kalem', 'Glavna 22')
         OR display_name = 'Bulevar 12' AND field_key <> 'insurance.coverage')
       AND NOT (display_name = 'Studio Kalem' AND field_key = 'lease.rent')`,
    { id: portfolio.id }
  );
  for (const { entity_id: entityId, field_key: fieldKey, value_id: valueId, version } of fields) {
    // Stands in for the context that a request would bring, so that listClaims and decide can be
    // called for a person without one.
    const call = {
      db,
      now,
      caller: { kind: 'person' as const, user, sessionId: '' },
      company: { id: portfolio.company_id },
      params: { portfolioId: portfolio.id, entityId, fieldKey }
    };
    // Confirms the claim that the field currently shows. If that claim is not in the list, the
    // field stays undecided.
    const claim = listClaims(call, portfolio, entityId, fieldKey).find(({ id }) => id === valueId);
    if (claim) decide(call, { decided: 'verified', claim, reason: '', expectedVersion: version });
  }
}

/** Most links are confirmed, and some work is shared out. */
function beginReviewing(
  db: Database,
  portfolio: PortfolioRow,
  people: { zoran: User; jelena: User },
  now: string
) {
  // Links of documents with "lokal 2" in the title, or with a title starting in "Upotrebna", are
  // left undecided, so there is still something to review.
  const links = db.all<{ id: string; node_id: number; entity_id: string }>(
    `SELECT l.* FROM portfolio_links l JOIN portfolio_documents d ON d.node_id = l.node_id
     WHERE l.portfolio_id = :id AND title NOT LIKE '%lokal 2%' AND title NOT LIKE 'Upotrebna%'`,
    { id: portfolio.id }
  );
  for (const link of links)
    decideLink(db, portfolio, link, { state: 'confirmed', userId: people.jelena.id, note: '', now });
  const entities = db.all<{ id: string; building_id: string }>(
    'SELECT id, building_id FROM portfolio_entities WHERE portfolio_id = :id',
    { id: portfolio.id }
  );
  // The order matters: links are decided first, then each place is refreshed, and only then does
  // confirmValues read the fields with their current value and version.
  for (const { id } of entities) refreshPlace(db, id, now);
  confirmValues(db, portfolio, people.zoran, now);
  // Sorting by id within a severity gives the issues a definite order, on which the sharing below
  // depends.
  const issues = db.all<{ id: string }>(
    `SELECT id FROM portfolio_issues WHERE portfolio_id = :id ORDER BY severity, id`,
    { id: portfolio.id }
  );
  for (const [index, { id }] of issues.entries()) {
    // Every third issue stays without an owner and the rest go by even or odd index. Of the first
    // nine, the first person gets 0, 4 and 6, the second 1, 3 and 7, and nobody gets 2, 5 and 8.
    if (index % 3 === 2) continue;
    const owner = index % 2 ? people.jelena : people.zoran;
    db.run('UPDATE portfolio_issues SET owner_id = :owner WHERE id = :id', { id, owner: owner.id });
  }
  // The query sets no order, so the task belongs to whichever place comes first. There must be at
  // least one, which addPlaces has seen to.
  const [first] = entities;
  const task = newId();
  // Added after the sharing loop, so it does not shift the indexes there and keeps the owner given
  // here. It is due 14 days from now.
  db.insert('portfolio_issues', {
    id: task,
    company_id: portfolio.company_id,
    portfolio_id: portfolio.id,
    entity_id: first!.id,
    building_id: first!.building_id,
    status: 'open',
    severity: 'info',
    issue_type: 'manual_task',
    subject: 'Nov ugovor o održavanju kotlarnice',
    description: 'Stari izvođač radi do kraja meseca.',
    owner_id: people.zoran.id,
    due_at: dueOn(dayOf(new Date(Date.parse(now) + 14 * dayLength).toISOString())),
    created_at: now
  });
  // The row was inserted directly, so its creation is noted separately.
  noteIssueEvent(db, task, { at: now, action: 'created', userId: people.zoran.id });
  // Comes last, after owners and the new task are in place. The set keeps each building once: the
  // 13 sample places lie in 5 buildings, which makes 5 recounts.
  for (const id of new Set(entities.map((entity) => entity.building_id))) recount(db, id);
}
