import { AxiosError } from 'axios';
import { afterEach, expect, test, vi } from 'vitest';
import { renameDriveNode } from '#contract/drive.ts';
import { openEditSession, saveNodeContent } from '#contract/drive-files.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { acquireContentEditSession, ContentSaves, renameToModernFormat } from './saves.ts';

const service = useAnswers();
const item = { id: '7', isDir: false, name: 'Ugovor.docx' };
const file = (text: string) => new File([text], 'Ugovor.docx');

/** Stores what has the revision of now, and answers a repeated operation as it did the first time. */
function keepContent() {
  const stored: string[] = [];
  const answers = new Map<string, unknown>();
  let revision = 1;
  service.answerTo(openEditSession, () => ({ content_revision: String(revision), node: item }));
  service.answerTo(saveNodeContent, async ({ body, ...wish }) => {
    // Must come before the revision check: a repeated save still carries its old revision and
    // would otherwise be refused as a conflict.
    const known = answers.get(body.operation_id);
    if (known) return known;
    if (body.expected_revision !== String(revision)) throw refused(409, { code: 'REVISION_CONFLICT' });
    stored.push(await (wish as unknown as { files: { file: File } }).files.file.text());
    const answer = { content_revision: String(++revision), node: item };
    answers.set(body.operation_id, answer);
    return answer;
  });
  return { stored, changeElsewhere: () => void (revision += 1) };
}

async function begin() {
  // One instance serves all saves of a test, since it carries the revision from each answer to the
  // next save.
  const saves = new ContentSaves();
  saves.hold('7', await acquireContentEditSession('7'));
  return (text: string) => saves.saveEditedContent(item, file(text), 'web-word');
}

afterEach(() => service.reset());

test('each save is based on the one before; after a conflict nothing is sent any more', async () => {
  const { stored, changeElsewhere } = keepContent();
  const save = await begin();
  await save('jedan');
  await save('dva');
  expect(stored).toEqual(['jedan', 'dva']);

  changeElsewhere();
  await expect(save('tri')).rejects.toMatchObject({
    code: 'REVISION_CONFLICT',
    message: 'errors.contentRevisionConflict'
  });
  // The conflict has dropped the session, so the next attempt must fail before it reaches the
  // service; the unchanged count proves it.
  const calls = service.callsOf(saveNodeContent).length;
  await expect(save('tri')).rejects.toThrow('errors.contentEditSessionUnavailable');
  expect(service.callsOf(saveNodeContent)).toHaveLength(calls);
});

test('a save whose answer got lost conflicts with nobody, and what was typed since is stored, too', async () => {
  const { stored } = keepContent();
  const save = await begin();
  const loseNext = () => {
    // Fetched before the one-time replacement is set, so that the replacement can still let the
    // service store the content before the answer is lost.
    const answer = service.call.getMockImplementation()!;
    service.call.mockImplementationOnce(async (...wish) => {
      await answer(...wish);
      throw new AxiosError('Network Error', 'ERR_NETWORK');
    });
  };
  loseNext();
  await expect(save('jedan')).rejects.toThrow();
  // Sends the first request again under its old operation id. As the bytes are the same, its
  // remembered answer settles this save, too.
  await save('jedan');
  expect(stored).toEqual(['jedan']);

  loseNext();
  await expect(save('dva')).rejects.toThrow();
  // "dva" is repeated first and answers with revision 3, on which "tri" is then based. Without the
  // repeat, "tri" would expect revision 2 and be refused.
  await save('tri');
  expect(stored).toEqual(['jedan', 'dva', 'tri']);
});

test('a file of an old format gets the name of what it holds by now, or a free one', async () => {
  const node = (name: string) => ({ id: '7', name }) as never;
  const rename = vi.fn(({ body }: { body: { name: string } }) => ({ node: { name: body.name } }));
  service.answerTo(renameDriveNode, rename);
  expect(await renameToModernFormat(node('Ugovor.docx'), 'word')).toBeUndefined();
  expect(await renameToModernFormat(node('Plate.XLS'), 'excel')).toEqual({ name: 'Plate.xlsx' });
  // Refuses only the first attempt; the second goes out with the suggested name and is echoed
  // back.
  rename.mockImplementationOnce(() => {
    throw refused(409, { code: 'NAME_TAKEN', suggested_name: 'Ugovor (1).docx' });
  });
  expect(await renameToModernFormat(node('Ugovor.doc'), 'word')).toEqual({ name: 'Ugovor (1).docx' });
});
