import type { SigningCertificate } from '#contract/signer.ts';
import { translate } from '#core/language.svelte.ts';
import { PlatformCapability, platformProvider } from '#platform/provider.ts';
import { drawBox, type Box, type Size } from './box.ts';

/** Why nothing can be signed here, where that is so. */
export const signingObstacle = () =>
  platformProvider.supports(PlatformCapability.NATIVE_SIGNING)
    ? undefined
    : translate('preview.signNeedsDesktop');

/** What the user has settled for the signature that he is about to make. */
export class Signing {
  certificate = $state.raw<SigningCertificate>();
  image = $state.raw<File>();
  reason = $state('');
  longTerm = $state(false);
  place = $state.raw<Box & { page: number }>();

  constructor({ longTerm = false } = {}) {
    this.longTerm = longTerm;
  }

  /** For whoever has no pointer: where most documents are signed, at the foot. */
  placeOn(page: number, size: Size) {
    const corner = { x: size.width - 230, y: size.height - 130 };
    this.place = { page, ...drawBox(corner, corner, size) };
  }
}
