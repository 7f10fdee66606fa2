import { expect, test, vi } from 'vitest';
import { TelemetryIdentity } from './identity.ts';

const ana = { user_id: 'u1', username: 'ana@firma.rs', name: 'Ana', type: 'user' };
const company = { id: 'c1', access: { company_id: 'c1', company_name: 'Firma', company_type: 'company' } };

test('tells who works for whom once, and forgets both at the sign-out', () => {
  const client = { identify: vi.fn(), group: vi.fn(), reset: vi.fn() };
  const identity = new TelemetryIdentity(client);

  identity.apply({}, { id: null, access: null });
  expect(client.reset).not.toHaveBeenCalled();

  identity.apply(ana, company);
  identity.apply({ ...ana, exp: 2 }, company);
  expect(client.identify.mock.calls).toEqual([
    ['user:u1', { user_id: 'u1', username: 'ana@firma.rs', email: 'ana@firma.rs', name: 'Ana', role: 'user' }]
  ]);
  expect(client.group).toHaveBeenCalledOnce();

  identity.apply({}, { id: null, access: null });
  identity.apply(ana, company);
  expect(client.reset).toHaveBeenCalledOnce();
  expect(client.identify).toHaveBeenCalledTimes(2);
  expect(client.group).toHaveBeenCalledTimes(2);
});
