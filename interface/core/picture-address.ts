import { toBase64 } from '#documents/base64.ts';

/** All but "image/svg+xml" and its like, which can hold script. */
const plainPicture = /^image\/[\w.-]+$/;

/**
 * Where a picture that somebody has sent can be drawn from, until it is revoked. An address of the page's own would run
 * the script in it once somebody opens it in a tab of its own; a data address speaks for nobody.
 */
export const pictureAddress = async (picture: Blob) =>
  plainPicture.test(picture.type) ? URL.createObjectURL(picture) : readAsAddress(picture);

export const readAsAddress = async (picture: Blob) =>
  `data:${picture.type};base64,${toBase64(new Uint8Array(await picture.arrayBuffer()))}`;
