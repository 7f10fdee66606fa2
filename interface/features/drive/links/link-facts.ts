import type { ShareLink } from '#contract/share.ts';
import { formatDateTime } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

export function viewsText({ views, max_views: limit }: Pick<ShareLink, 'views' | 'max_views'>) {
  if (limit !== null) return translate('share.viewsOf', { values: { views, limit } });
  return views > 0
    ? translate('share.viewsCount', { values: { count: views } })
    : translate('share.viewsNone');
}

/** On what terms a link works, as pairs of label and value. */
export const linkFacts = (link: ShareLink): [label: string, value: string][] => [
  [translate('share.validUntil'), formatDateTime(link.expires_at) || '–'],
  [translate('share.password'), translate(link.has_password ? 'share.passwordAsked' : 'share.passwordNone')],
  [
    translate('share.download'),
    translate(link.allow_download ? 'share.downloadAllowed' : 'share.downloadForbidden')
  ],
  [translate('share.views'), viewsText(link)]
];
