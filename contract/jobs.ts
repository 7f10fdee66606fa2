import Type, { type Static } from 'typebox';
import { endpoint, Nothing, signedIn } from './endpoint.ts';
import { Id, Instant } from './shapes.ts';

const Status = Type.Enum(['queued', 'running', 'cancelling', 'cancelled', 'completed', 'failed']);
export type JobStatus = Static<typeof Status>;

/** A long piece of work of the service. Lists and pages poll it while somebody follows it. */
export const Job = Type.Object({
  id: Id,
  type: Type.String(),
  status: Status,
  progress: Type.Integer({ minimum: 0, maximum: 100 }),
  counters: Type.Array(Type.Object({ key: Type.String(), value: Type.Number() })),
  logs: Type.Array(
    Type.Object({
      created_at: Instant,
      message: Type.String(),
      level: Type.Enum(['info', 'warning', 'error'])
    })
  ),
  can_stop: Type.Boolean(),
  result: Type.Unknown()
});
export type Job = Static<typeof Job>;

export const getJob = endpoint('GET', '/job/:jobId', {
  access: { ...signedIn, family: 'frame' },
  answer: Job
});
export const stopJob = endpoint('POST', '/job/:jobId/stop', {
  access: { ...signedIn, family: 'frame' },
  answer: Nothing
});
