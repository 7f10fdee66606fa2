import { contextLimits, readContextFiles } from '../context-files.ts';
import { serve } from '../serve.ts';
import { validateList, validateString } from '../validation.ts';

export const readContextFilesChannel = serve(
  'read-context-files',
  { onInvalid: { results: [], skipped: [] } },
  async ({ items, ids }) => {
    const given = validateList(items ?? ids, 'items', contextLimits.maxInputItems);
    const checkedIds = given.map((item, index) =>
      validateString(idOf(item), `items[${index}].id`, { maxLength: 64, pattern: /^[\da-f-]+$/i })
    );

    return readContextFiles(checkedIds);
  }
);

function idOf(item: unknown) {
  return typeof item === 'object' && item !== null && 'id' in item ? item.id : item;
}
