import type { FastifyReply, FastifyRequest } from 'fastify';
import { scimPath } from '#contract/microsoft365.ts';
import { anyone, endpoint } from '#contract/endpoint.ts';
import { hashSecret } from '../core/access.ts';
import { writeAudit } from '../core/audit.ts';
import type { Database } from '../core/database.ts';
import { serviceBase } from '../core/handle.ts';
import { countProtocolCall, defineProtocol, deviceOf } from '../core/protocols.ts';
import { Refusal } from '../core/refusal.ts';
import { findPerson, keepPerson, noteMembers, toUser, type Person, type Visit } from './people.ts';
import { patchUser, readUser, ScimRefusal, userSchema, type ScimUser } from './scim-user.ts';

const base = `${serviceBase}${scimPath}`;
const form = 'application/scim+json';
const message = (kind: string) => `urn:ietf:params:scim:api:messages:2.0:${kind}`;

/** The company whose directory calls. */
function identify(db: Database, request: FastifyRequest, reply: FastifyReply, now: string) {
  const [scheme, token = ''] = (request.headers.authorization ?? '').split(' ');
  const found = db.one<{ company_id: string; key_id: string; scim_enabled: number }>(
    `SELECT settings.company_id, api_keys.id AS key_id, scim_enabled
     FROM api_keys JOIN microsoft365_settings AS settings ON scim_key_id = api_keys.id
     JOIN companies ON companies.id = settings.company_id AND disabled_at IS NULL
     WHERE key_hash = :hash AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > :now)`,
    { hash: hashSecret(token), now }
  );
  if (scheme?.toLowerCase() !== 'bearer' || !found) throw new ScimRefusal(401, 'This token is not valid');
  if (!found.scim_enabled) throw new ScimRefusal(403, 'Provisioning is switched off in the settings');
  const { company_id: companyId, key_id: keyId } = found;
  countProtocolCall({ db, key: { keyId, companyId }, now }, request, reply);
  return companyId;
}

function statusOf(error: unknown) {
  if (error instanceof ScimRefusal) return error;
  if (error instanceof Refusal && error.code === 'LAST_ADMINISTRATOR')
    return new ScimRefusal(400, error.message, 'mutability');
  const {
    status,
    statusCode,
    message: text
  } = error as { status?: number; statusCode?: number; message: string };
  const known = status ?? statusCode ?? 500;
  const isHidden = known >= 500 && !(error instanceof Refusal);
  return new ScimRefusal(known, isHidden ? 'The service has failed' : text);
}

const mostListed = 200;
const off = { supported: false };
const description = {
  schemas: ['urn:ietf:params:scim:schemas:core:2.0:ServiceProviderConfig'],
  patch: { supported: true },
  bulk: { ...off, maxOperations: 0, maxPayloadSize: 0 },
  filter: { supported: true, maxResults: mostListed },
  changePassword: off,
  sort: off,
  etag: off,
  authenticationSchemes: [
    { type: 'oauthbearertoken', name: 'Token', description: 'The token from the settings of the company' }
  ]
};

/** Directories ask for one person by one of his names. */
const columns: Record<string, string> = { username: 'user_name', externalid: 'external_id', id: 'id' };
const filterForm = /^\s*(userName|externalId|id)\s+eq\s+("(?:[^"\\]|\\.)*")\s*$/i;

function readFilter(filter: string | undefined): { column: string; value: string } | undefined {
  if (!filter) return;
  const [, name = '', value = ''] = filterForm.exec(filter) ?? [];
  const column = columns[name.toLowerCase()];
  try {
    if (column) return { column, value: JSON.parse(value) as string };
  } catch {
    // A text that isn't written as one.
  }
  throw new ScimRefusal(400, `People can't be found by "${filter}"`, 'invalidFilter');
}

/** Counts from 1, and takes what isn't a number for nothing said. */
const readNumber = (text: string | undefined, usual: number) =>
  /^-?\d{1,9}$/.test(text ?? '') ? Number(text) : usual;

type Asked = {
  Querystring: Partial<Record<'filter' | 'startIndex' | 'count', string>>;
  Params: { id: string };
};
type Change = { method: 'POST' | 'PUT' | 'PATCH' | 'DELETE'; path: '' | '/:id' };

defineProtocol((app, service) => {
  const { db } = service;
  app.removeAllContentTypeParsers();
  // Some write plain JSON.
  app.addContentTypeParser([form, 'application/json'], { parseAs: 'string' }, (_request, text, done) => {
    try {
      done(null, text ? JSON.parse(String(text)) : undefined);
    } catch {
      done(new ScimRefusal(400, 'This is no JSON', 'invalidSyntax'));
    }
  });
  app.setErrorHandler((error, request, reply) => {
    const { status, scimType, message: detail } = statusOf(error);
    if (status >= 500 && !(error instanceof Refusal)) console.error(`[${request.id}]`, error);
    return reply
      .status(status)
      .type(form)
      .send({ schemas: [message('Error')], status: String(status), scimType, detail });
  });

  const show = ({ protocol, host }: FastifyRequest, person: Person) => {
    const { roles, ...user } = toUser(person);
    return {
      schemas: [userSchema],
      id: person.id,
      ...user,
      ...(roles !== undefined && { roles }),
      meta: {
        resourceType: 'User',
        created: person.created_at,
        lastModified: person.updated_at,
        location: `${protocol}://${host}${base}/Users/${person.id}`
      }
    };
  };
  const find = (companyId: string, id: string) => {
    const person = findPerson(db, companyId, id);
    if (!person) throw new ScimRefusal(404, `There is no user ${id}`);
    return person;
  };

  app.get(`${base}/ServiceProviderConfig`, (request, reply) => {
    identify(db, request, reply, new Date().toISOString());
    return reply.type(form).send(description);
  });

  app.get<Asked>(`${base}/Users`, (request, reply) => {
    const now = new Date().toISOString();
    const companyId = identify(db, request, reply, now);
    const { filter, startIndex, count } = request.query;
    const wanted = readFilter(filter);
    noteMembers(db, companyId, now);
    const values = { companyId, ...(wanted && { value: wanted.value }) };
    const rows = `FROM directory_people WHERE company_id = :companyId ${wanted ? `AND ${wanted.column} = :value` : ''}`;
    const from = Math.max(1, readNumber(startIndex, 1));
    const people = db.all<Person>(`SELECT * ${rows} ORDER BY created_at, id LIMIT :limit OFFSET :skipped`, {
      ...values,
      limit: Math.min(mostListed, Math.max(0, readNumber(count, mostListed))),
      skipped: from - 1
    });
    // Nobody found is a good answer: the directory makes a person only after it.
    return reply.type(form).send({
      schemas: [message('ListResponse')],
      totalResults: db.one<{ total: number }>(`SELECT count(*) AS total ${rows}`, values)!.total,
      startIndex: from,
      itemsPerPage: people.length,
      Resources: people.map((person) => show(request, person))
    });
  });

  app.get<Asked>(`${base}/Users/:id`, (request, reply) => {
    const companyId = identify(db, request, reply, new Date().toISOString());
    return reply.type(form).send(show(request, find(companyId, request.params.id)));
  });

  /** Does a change with its entry in the company's log, where it stands without a person. */
  const change = (
    { method, path }: Change,
    work: (visit: Visit, companyId: string, request: FastifyRequest<Asked>) => Person
  ) => {
    const logged = endpoint(method, `${scimPath}/Users${path}`, { access: anyone });
    app.route<Asked>({
      method,
      url: `${base}/Users${path}`,
      handler: async (request, reply) => {
        const now = new Date().toISOString();
        const companyId = identify(db, request, reply, now);
        const { headers, params, body } = request;
        const visit = { db, service, now, headers, device: deviceOf(request) };
        const person = db.withoutWaiting(() =>
          db.transaction(() => {
            const changed = work(visit, companyId, request);
            writeAudit(logged, { ...visit, params, body }, { companyId, subject: changed.user_name });
            return changed;
          })
        );
        await db.saved();
        if (method === 'DELETE') return reply.status(204).send();
        const shown = show(request, person);
        if (method === 'POST') void reply.status(201).header('Location', shown.meta.location);
        return reply.type(form).send(shown);
      }
    });
  };
  const keep = (visit: Visit, former: Person, next: ScimUser) =>
    keepPerson(visit, former.company_id, next, former);

  change({ method: 'POST', path: '' }, (visit, companyId, { body }) =>
    keepPerson(visit, companyId, readUser(body))
  );
  change({ method: 'PUT', path: '/:id' }, (visit, companyId, { params, body }) => {
    const former = find(companyId, params.id);
    return keep(visit, former, readUser(body, toUser(former)));
  });
  change({ method: 'PATCH', path: '/:id' }, (visit, companyId, { params, body }) => {
    const former = find(companyId, params.id);
    const { Operations: operations } = (body ?? {}) as { Operations?: unknown };
    return keep(visit, former, patchUser(toUser(former), operations));
  });
  change({ method: 'DELETE', path: '/:id' }, (visit, companyId, { params }) => {
    const former = find(companyId, params.id);
    const person = keep(visit, former, { ...toUser(former), active: false });
    db.run('DELETE FROM directory_people WHERE id = :id', { id: person.id });
    return person;
  });

  app.all(`${base}/*`, (request, reply) => {
    identify(db, request, reply, new Date().toISOString());
    return reply
      .status(404)
      .type(form)
      .send({ schemas: [message('Error')], status: '404', detail: `There is nothing at ${request.url}` });
  });
});
