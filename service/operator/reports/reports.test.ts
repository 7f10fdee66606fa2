import { expect, test } from 'vitest';
import { getUserReport, listUserReports, settleReport } from '#contract/admin-reports.ts';
import { company, endpoint, signedIn } from '#contract/endpoint.ts';
import { sendErrorReport } from '#contract/user.ts';
import { handle } from '../../core/handle.ts';
import { useService } from '../../core/service.double.ts';

const secrets = ['tajna7', 'abc123', 'xyz789', 'eyJhbGciOi', 'p4ss', 'mojalozinka'];
const fail = () => {
  throw new Error(
    `connect https://ana:tajna7@erp.example/stock?access_token=abc123&page=2 {"Authorization":"Bearer xyz789","password":"p4ss wörd"} eyJhbGciOi.eyJzdWIi.c2ln`
  );
};
handle(endpoint('GET', '/company/:companyId/broken', { access: company() }), fail);
handle(endpoint('GET', '/user/broken', { access: signedIn }), fail);

const { person, companyId } = useService();

test.each(['/company/:companyId/broken', '/user/broken'])(
  'what fails at %s and is reported says who and where, and carries no secrets',
  async (path) => {
    const { call: operator } = await person('operator', 'Sava');
    const { call, send } = await person('nikola.djukic', 'Sava');
    const list = async (view: 'open' | 'resolved') =>
      (await operator(listUserReports, { query: { view, search: path } })).items;

    const failed = await send('GET', path.replace(':companyId', companyId('Sava')));
    const id = failed.headers.get('x-velmora-error-report')!;
    // Nobody has sent it yet.
    expect(await list('open')).toEqual([]);
    await call(sendErrorReport, {
      body: { report_id: id, description: 'Ne radi mi uvoz. lozinka: mojalozinka' }
    });

    const report = await operator(getUserReport, { params: { reportId: id } });
    expect(report).toMatchObject({
      ...{ path, user_name: 'Nikola Đukić', company_id: companyId('Sava') },
      description: 'Ne radi mi uvoz. lozinka: …'
    });
    expect(report.stack).toContain('erp.example/stock');
    for (const secret of secrets) expect(JSON.stringify(report)).not.toContain(secret);

    expect(await call(getUserReport, { params: { reportId: id } })).toMatchObject({ code: 'FORBIDDEN' });
    await operator(settleReport, { params: { reportId: id }, body: { is_resolved: true } });
    expect([await list('open'), await list('resolved')]).toMatchObject([[], [{ id }]]);
    const reopened = await operator(settleReport, { params: { reportId: id }, body: { is_resolved: false } });
    expect(reopened).toMatchObject({ resolved_at: null });
    expect(reopened).not.toHaveProperty('resolver_name');
  }
);
