import { expect, test } from 'vitest';
import { getSearchBackfill, startSearchBackfill } from '#contract/admin-search.ts';
import { useService } from '../../core/service.double.ts';

const { person, db, soon } = useService();

const entries = () =>
  db()
    .all<{ rowid: number }>(
      'SELECT rowid FROM drive_index WHERE rowid IN (SELECT node_id FROM drive_texts) ORDER BY rowid'
    )
    .map(({ rowid }) => rowid);

test('what the search has lost is found again, and a run that goes on isn’t doubled', async () => {
  const { call } = await person('operator', 'Sava');
  expect(await call(getSearchBackfill)).toMatchObject({ state: 'never', started_at: null });
  const all = entries();
  expect(all.length).toBeGreaterThan(5);
  db().run('DELETE FROM drive_index WHERE rowid IN (SELECT node_id FROM drive_texts)');

  await call(startSearchBackfill);
  await soon(async () =>
    expect(await call(getSearchBackfill)).toMatchObject({ state: 'ended', has_failed: false })
  );
  expect(entries()).toEqual(all);
  expect(await call(getSearchBackfill)).toMatchObject({
    documents: all.length,
    started_at: expect.any(String) as string
  });

  // The few samples are read at once, so the run is made to look as if it went on.
  db().run("UPDATE jobs SET status = 'running' WHERE type = 'SEARCH_BACKFILL'");
  await call(startSearchBackfill);
  expect(db().all("SELECT 1 FROM jobs WHERE type = 'SEARCH_BACKFILL'")).toHaveLength(1);
});
