import { beforeAll, expect, test } from 'vitest';
import { createCalendarEvent, getCalendarEvent, listCalendarEvents } from '#contract/calendar.ts';
import {
  createEmailSignature,
  createEmailTemplate,
  getEmailSignature,
  getEmailTemplate,
  listEmailSignatures,
  listEmailTemplates
} from '#contract/email-templates.ts';
import { useService } from './service.double.ts';

const { person } = useService();
let call: Awaited<ReturnType<typeof person>>['call'];
beforeAll(async () => ({ call } = await person('milica.saric', 'Sava')));

type Kept = { id: string };
type Kind = {
  create: (text: string) => Promise<Kept>;
  list: () => Promise<Kept[]>;
  open: (id: string) => Promise<Kept>;
};

const day = { start_date: '2031-01-30', start_time: '09:00', end_date: '2031-01-30', end_time: '10:00' };
const company = { company_name: null, address: null, phone: null, website: null };
const kinds: Record<string, Kind> = {
  'calendar events': {
    create: (text) =>
      call(createCalendarEvent, {
        body: {
          ...day,
          title: 'Popis',
          description: text,
          all_day: false,
          color: 'blue',
          drive_node_ids: [],
          links: [`https://primer.rs/${text.slice(0, 1900)}`],
          participants: ['Ana']
        }
      }),
    list: async () => (await call(listCalendarEvents, { query: { month: '2031-01' } })).events,
    open: (eventId) => call(getCalendarEvent, { params: { eventId } })
  },
  'e-mail templates': {
    create: (text) =>
      call(createEmailTemplate, {
        body: {
          ...company,
          name: 'Ponuda',
          is_default: false,
          header_html: null,
          footer_html: 'Hvala',
          template_html: text
        }
      }),
    list: () => call(listEmailTemplates),
    open: (emailTemplateId) => call(getEmailTemplate, { params: { emailTemplateId } })
  },
  'e-mail signatures': {
    create: (text) =>
      call(createEmailSignature, {
        body: { name: 'Prodaja', title: '', phone: '', is_default: false, content: text }
      }),
    list: () => call(listEmailSignatures),
    open: (emailSignatureId) => call(getEmailSignature, { params: { emailSignatureId } })
  }
};

test.each(Object.entries(kinds))('a list of %s leaves long texts to who opens one', async (_name, kind) => {
  const [usual, long] = [await kind.create('Kod portira'), await kind.create('ž'.repeat(9000))];
  const listed = await kind.list();
  const inList = ({ id }: Kept) => listed.find((record) => record.id === id);
  expect(inList(usual)).toEqual(usual);
  expect(inList(long)).toMatchObject({ is_cut: true });
  expect(JSON.stringify(inList(long)).length).toBeLessThan(1000);
  expect(await kind.open(long.id)).toEqual(long);
  expect(JSON.stringify(long).length).toBeGreaterThan(9000);
});
