import { v7 as newId } from 'uuid';
import { forgetTrustedDevice, listTrustedDevices, type TrustedDevice } from '#contract/user-security.ts';
import { hashSecret } from '../core/access.ts';
import { handle, type CallContext } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { minutesAfter, newToken } from './secrets.ts';

const trustDays = 30;
const cookie = { name: 'trusted_device', path: '/v1/user' };

type Row = Omit<TrustedDevice, 'current'> & { token_hash: string };

const devicesOf = (call: CallContext, userId: string) =>
  call.db.all<Row>(
    `SELECT id, user_agent, created_at, expires_at, token_hash FROM trusted_devices
     WHERE user_id = :userId AND expires_at > :now ORDER BY created_at DESC`,
    { userId, now: call.now }
  );

const isCaller = (call: CallContext, device: Row) =>
  device.token_hash === hashSecret(call.cookies[cookie.name] ?? '');

export const isTrustedDevice = (call: CallContext, userId: string) =>
  devicesOf(call, userId).some((device) => isCaller(call, device));

/** The second factor isn't asked for here again for a while. */
export function trustDevice(call: CallContext, userId: string) {
  const token = newToken();
  call.db.insert('trusted_devices', {
    id: newId(),
    user_id: userId,
    token_hash: hashSecret(token),
    user_agent: call.device.userAgent,
    created_at: call.now,
    expires_at: minutesAfter(call.now, trustDays * 24 * 60)
  });
  call.setCookie(cookie.name, token, { maxAge: trustDays * 24 * 60 * 60, path: cookie.path });
}

handle(listTrustedDevices, (call) => ({
  devices: devicesOf(call, call.user.id).map((device) => ({
    id: device.id,
    user_agent: device.user_agent,
    created_at: device.created_at,
    expires_at: device.expires_at,
    current: isCaller(call, device)
  }))
}));

handle(forgetTrustedDevice, ({ db, user, params }) => {
  const forgotten = db.run('DELETE FROM trusted_devices WHERE id = :id AND user_id = :userId', {
    id: params.deviceId,
    userId: user.id
  });
  if (forgotten === 0) throw notFound('This device');
});
