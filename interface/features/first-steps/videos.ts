import type { FirstStepsGoal } from '#contract/first-steps.ts';
import type { GuidedVideo } from './GuidedVideoCard.svelte';

export const videos: Record<FirstStepsGoal, GuidedVideo> = {
  efakture: {
    titleKey: 'guided.video.efakture',
    poster: '/onboarding/efakture-v10.webp',
    source: '/onboarding/efakture-v10.webm',
    captions: '/onboarding/efakture-v10.sr-Latn.vtt'
  },
  eotpremnice: {
    titleKey: 'guided.video.eotpremnice',
    poster: '/onboarding/eotpremnice-v11.webp',
    source: '/onboarding/eotpremnice-v11.webm',
    captions: '/onboarding/eotpremnice-v11.sr-Latn.vtt'
  }
};
