import { helpGroups, type HelpGroup, type HelpGuide } from './guides.ts';

type Searched = Pick<HelpGuide, 'title' | 'shortTitle' | 'description' | 'groupId' | 'keywords' | 'article'>;

const lowerCase = (text: string | undefined) => (text ?? '').toLocaleLowerCase('sr-Latn-RS');

/** Whether a guide is about what was typed. "č" finds only "č": the guides are few, and read as written. */
export function searchHelpArticles(
  guide: Partial<Searched>,
  query: string,
  groups: HelpGroup[] = helpGroups()
): boolean {
  const wanted = lowerCase(query.trim());
  const group = groups.find(({ id }) => id === guide.groupId);
  const texts = [
    guide.title,
    guide.shortTitle,
    guide.description,
    group?.title,
    group?.description,
    ...(guide.keywords ?? []),
    ...(guide.article?.paragraphs ?? [])
  ];
  return !wanted || texts.some((text) => lowerCase(text).includes(wanted));
}
