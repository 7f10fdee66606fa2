import { expect, test } from 'vitest';
import { useVisitors } from '../account/visitors.double.ts';

const { register } = useVisitors();

test('the first steps remember how far a user has come', async () => {
  const { call } = await register();
  const read = () => call('GET', '/user/first-steps');
  expect(await read()).toMatchObject({ goal: null, role: null, company_id: null, active: false });

  await call('PATCH', '/user/first-steps', { goal: 'eotpremnice', role: 'both' });
  await call('POST', '/company/mine', {
    name: 'Pekara Kod Lipe',
    pib: '108936429',
    mb: '20872152',
    address: '',
    city: 'Sombor',
    zip: '',
    phone: '025 433 210',
    country: 'RS',
    initial_onboarding: true
  });
  await call('PATCH', '/user/first-steps', { configuration_done: true });
  await call('PATCH', '/user/first-steps', { goal: 'efakture' });
  expect(await read()).toMatchObject({
    goal: 'efakture',
    role: 'both',
    company_name: 'Pekara Kod Lipe',
    region: 'rs',
    configuration_done: true,
    active: false
  });
});
