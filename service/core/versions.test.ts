import { expect, test } from 'vitest';
import { createArchiveBook, updateArchiveBook, addDisposal, editDisposal } from '#contract/archive-books.ts';
import {
  addDocumentSubgroup,
  addStorageLocation,
  editDocumentSubgroup,
  editStorageLocation,
  listDocumentGroups
} from '#contract/archive-types.ts';
import { addBankAccount, changeBankAccount, listBankAccounts } from '#contract/bank-accounts.ts';
import {
  addDespatchDraft,
  addPaperDespatch,
  changeDespatchDraft,
  changePaperDespatch
} from '#contract/despatch-advices.ts';
import { listDriveWorkspaces } from '#contract/drive.ts';
import type { Endpoint } from '#contract/endpoint.ts';
import { createReceivedRule, updateReceivedRule } from '#contract/share-received.ts';
import { emptyParty } from '#domain/despatch.ts';
import { useService } from './service.double.ts';

const { person } = useService();
const milica = () => person('milica.saric', 'Sava');
type Person = Awaited<ReturnType<typeof milica>>;

const ownGroup = async ({ call }: Person) =>
  (await call(listDocumentGroups)).find(({ is_system }) => !is_system)!;
const address = {
  ulica: 'Dolinska 18',
  broj: '',
  grad: 'Vršac',
  postanski_broj: '26300',
  drzava: 'RS',
  okrug: '',
  region: '',
  napomena: ''
};
const draft = {
  broj_otpremnice: 'V-1',
  datum_izdavanja: '2026-05-10',
  tip_otpremnice: 'SALE',
  nacin_otpreme: 'OWN_VEHICLE',
  posiljalac: emptyParty(),
  primalac: emptyParty(),
  prevoznik: emptyParty(),
  preuzimanje: address,
  isporuka: address,
  stavke: [],
  napomena: '',
  reference_porudzbine: '',
  broj_prodajne_porudzbine: '',
  broj_ugovora: '',
  registarska_oznaka: '',
  stvarni_polazak_datum: '',
  stvarni_polazak_vreme: '',
  kraj_isporuke_datum: '',
  kraj_isporuke_vreme: ''
};
const line = {
  sifra: '',
  naziv: 'Cement',
  jm: 'kom',
  kolicina_trazena: 1,
  kolicina_isporucena: 1,
  cena: '',
  iznos: ''
};

type Written = { id: string; version: number };
type Form = { add: Endpoint; change: Endpoint; id: string; form: (person: Person) => object };
const forms: Record<string, Form> = {
  'a type of document': {
    add: addDocumentSubgroup,
    change: editDocumentSubgroup,
    id: 'subgroupId',
    form: async (colleague) => ({
      group_id: (await ownGroup(colleague)).id,
      name: 'Dnevnici smena',
      saving_duration: 24,
      klasifikaciona_oznaka: '',
      broj_saglasnosti: '',
      rok_cuvanja_tip: 'YEARS',
      rok_cuvanja_uslov: ''
    })
  },
  'a storage place': {
    add: addStorageLocation,
    change: editStorageLocation,
    id: 'locationId',
    form: () => ({ name: 'Depo', address: '' })
  },
  'an archive book': {
    add: createArchiveBook,
    change: updateArchiveBook,
    id: 'bookId',
    form: async (colleague) => ({
      name: 'Knjiga',
      year: 2100,
      document_types: JSON.stringify([(await ownGroup(colleague)).subgroups[0]!.id]),
      company_id: colleague.companyId
    })
  },
  'a record of disposal': {
    add: addDisposal,
    change: editDisposal,
    id: 'recordId',
    form: () => ({ broj: 'IZ-9', datum: '2026-04-14', osnov: '', potpisnik: '', napomena: null })
  },
  'a bank account': {
    add: addBankAccount,
    change: changeBankAccount,
    id: 'accountId',
    form: () => ({
      name: 'Devizni',
      account_number: '',
      iban: 'DE89370400440532013000',
      swift: '',
      bank_name: 'Banka',
      currency: 'EUR',
      is_default: false
    })
  },
  'a dispatch draft': {
    add: addDespatchDraft,
    change: changeDespatchDraft,
    id: 'draftId',
    form: () => draft
  },
  'a note on paper': {
    add: addPaperDespatch,
    change: changePaperDespatch,
    id: 'adviceId',
    form: () => ({ broj: 'P-9', datum: '2026-05-10', kupac: { naziv: 'A' }, napomena: '', items: [line] })
  },
  'a rule for received documents': {
    add: createReceivedRule,
    change: updateReceivedRule,
    id: 'receivedRuleId',
    form: async ({ call, companyId }) => {
      const drive = (await call(listDriveWorkspaces)).find(({ name }) => name === 'Disk firme')!;
      return {
        name: 'Sve',
        source_company_id: companyId,
        shared_by_id: null,
        company_id: companyId,
        workspace_id: drive.id,
        parent_node_id: drive.root_node_id,
        is_active: true
      };
    }
  }
};

test.each(Object.entries(forms))(
  '%s is never saved over what somebody else has written',
  async (_name, record) => {
    const colleague = await milica();
    const ask = (endpoint: Endpoint, params: object, body: object) =>
      colleague.call(endpoint, { params, body } as never) as Promise<unknown> as Promise<Written>;
    const form = await record.form(colleague);
    const { id, version } = await ask(record.add, {}, form);
    const change = (seen: object) => ask(record.change, { [record.id]: id }, { ...form, ...seen });

    const changed = await change({ version, operation_id: 'first' });
    expect(changed.version).toBe(version + 1);
    expect(await change({ version })).toMatchObject({ code: 'VERSION_CONFLICT' });
    // Who sends his own change again has no conflict with himself.
    expect(await change({ version, operation_id: 'first' })).toEqual(changed);
    expect(await change({})).toMatchObject({ version: version + 2 });
  }
);

test('a form that was opened before another account became the usual one doesn’t take that back', async () => {
  const { call } = await milica();
  const [usual, other] = await call(listBankAccounts);
  const { id: otherId, ...form } = other!;
  await call(changeBankAccount, { params: { accountId: otherId }, body: { ...form, is_default: true } });
  const { id: accountId, ...stale } = usual!;
  expect(await call(changeBankAccount, { params: { accountId }, body: stale })).toMatchObject({
    code: 'VERSION_CONFLICT'
  });
});
