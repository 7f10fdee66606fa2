import { translate, translateAny } from '#core/language.svelte.ts';
import { tourContext } from '../tours/context.ts';
import { isMeantFor } from '../tours/steps.ts';
import { groupIds, guideFacts, type GuideFacts, type HelpGuideId } from './guide-facts.ts';

export type HelpArticle = { paragraphs: string[]; note?: string };

export type HelpGuide = Omit<GuideFacts, 'groupId'> & {
  id: HelpGuideId;
  groupId: string;
  title: string;
  shortTitle: string;
  description: string;
  keywords: string[];
  article: HelpArticle;
};

export type HelpGroup = { id: string; title: string; description: string };

/** The guides that are of use where the user works, in the current language. */
export function helpGuides(): HelpGuide[] {
  const context = tourContext();
  return (Object.keys(guideFacts) as HelpGuideId[])
    .map(guideOf)
    .filter((guide) => isMeantFor(context, guide));
}

export const helpGroups = (): HelpGroup[] =>
  groupIds.map((id) => ({
    id,
    title: translate(`guides.groups.${id}.title`),
    description: translate(`guides.groups.${id}.description`)
  }));

export function guideOf(id: HelpGuideId): HelpGuide {
  const facts: GuideFacts = guideFacts[id];
  return {
    ...facts,
    id,
    title: translate(`guides.${id}.title`),
    shortTitle: translate(`guides.${id}.shortTitle`),
    description: translate(`guides.${id}.description`),
    keywords: translate(`guides.${id}.keywords`).split(', '),
    article: {
      paragraphs: translate(`guides.${id}.text`).split('\n'),
      note: translateAny(`guides.${id}.note`, { default: '' }) || undefined
    }
  };
}
