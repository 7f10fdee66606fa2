import type { IconName } from '#components/icons.ts';
import type { Region } from '#contract/shapes.ts';
import type { WorkspaceMode } from '#core/workspace-mode.svelte.ts';

/** A sound of its own, such as the same words in another language; it plays along with the video. */
export type HelpAudioTrack = { id: string; label: string; src: string; default?: boolean };

type HelpVideo = { src: string; captions?: { src: string; language: string; label: string } };

type Discovery = {
  prompt: { enabled: boolean; matches: (path: string) => boolean; delayMs?: number };
};

export type GuideFacts = {
  groupId: HelpGroupId;
  icon: IconName;
  poster?: string;
  /** Missing while the video is in preparation. */
  video?: HelpVideo;
  /** In seconds. */
  duration?: number;
  audioTracks?: HelpAudioTrack[];
  tourId?: string;
  /** Where its pages are of use; absent: everywhere. */
  regions?: readonly Region[];
  layouts?: readonly WorkspaceMode[];
  /** More about the subject, outside of the application. */
  articleAddress?: string;
  discovery?: Discovery;
};

export const groupIds = ['start', 'invoicing', 'documents', 'everyday', 'account'] as const;
type HelpGroupId = (typeof groupIds)[number];

/** Whoever works with documents alone is led from these pages to the drive. */
const forBusiness = { layouts: ['business'] } satisfies Partial<GuideFacts>;

/** What a guide is made of; its words stand in the message area "guides" under the same id, see guides.ts. */
export const guideFacts = {
  'first-steps': {
    groupId: 'start',
    icon: 'lucide:footprints',
    poster: '/onboarding/efakture-v10.webp',
    video: {
      src: '/onboarding/efakture-v10.webm',
      captions: { src: '/onboarding/efakture-v10.sr-Latn.vtt', language: 'sr-Latn', label: 'Srpski' }
    },
    duration: 22
  },
  workspace: {
    groupId: 'start',
    icon: 'lucide:layout-dashboard',
    tourId: 'workspace',
    discovery: {
      prompt: { enabled: true, matches: (path) => /^\/(rs|eu)\/company\/[0-9a-f-]{36}$/.test(path) }
    }
  },
  companies: { groupId: 'start', icon: 'lucide:building-2' },
  'create-first-invoice': {
    ...forBusiness,
    groupId: 'invoicing',
    icon: 'lucide:file-text',
    tourId: 'first-invoice'
  },
  'add-business-partner': { ...forBusiness, groupId: 'invoicing', icon: 'lucide:users' },
  'add-catalog-item': { ...forBusiness, groupId: 'invoicing', icon: 'lucide:package' },
  'vat-category-exemption': { ...forBusiness, groupId: 'invoicing', icon: 'lucide:percent' },
  'apply-advance-to-invoice': {
    ...forBusiness,
    groupId: 'invoicing',
    icon: 'lucide:wallet',
    discovery: { prompt: { enabled: true, matches: (path) => path.endsWith('/company/domace/advances') } }
  },
  'storno-invoice': { ...forBusiness, groupId: 'invoicing', icon: 'lucide:ban' },
  'sef-api-setup': {
    ...forBusiness,
    regions: ['rs'],
    groupId: 'invoicing',
    icon: 'lucide:key-round',
    tourId: 'exchange',
    articleAddress: 'https://www.efaktura.gov.rs/'
  },
  drive: { groupId: 'documents', icon: 'lucide:hard-drive' },
  archive: { groupId: 'documents', icon: 'lucide:archive' },
  despatch: {
    ...forBusiness,
    regions: ['rs'],
    groupId: 'documents',
    icon: 'lucide:truck',
    poster: '/onboarding/eotpremnice-v11.webp',
    video: {
      src: '/onboarding/eotpremnice-v11.webm',
      captions: { src: '/onboarding/eotpremnice-v11.sr-Latn.vtt', language: 'sr-Latn', label: 'Srpski' }
    },
    duration: 24
  },
  calendar: { groupId: 'everyday', icon: 'lucide:calendar-days' },
  notes: { groupId: 'everyday', icon: 'lucide:sticky-note' },
  notifications: { groupId: 'everyday', icon: 'lucide:bell' },
  'sign-in': { groupId: 'account', icon: 'lucide:log-in' },
  'account-security': { groupId: 'account', icon: 'lucide:shield-check' }
} as const satisfies Record<string, GuideFacts>;

export type HelpGuideId = keyof typeof guideFacts;
