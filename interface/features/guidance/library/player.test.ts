import { expect, test, vi } from 'vitest';
import { GuidePlayer } from './player.svelte.ts';

const video = { src: '/film.webm' };
const tracks = [
  { id: 'sr', label: 'Srpski', src: '/sr.mp3' },
  { id: 'en', label: 'English', src: '/en.mp3', default: true }
];

/** A media element whose start the test decides. */
function media() {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const element = { load: vi.fn(), pause: vi.fn(), play: vi.fn(() => promise) };
  return { element: element as unknown as HTMLVideoElement & HTMLAudioElement, resolve, reject };
}

test.each([
  ['none', undefined, undefined],
  ['the default one', tracks, 'en'],
  ['else the first', [tracks[0]!], 'sr']
])('the sound track is %s', (_promise, audioTracks, chosen) => {
  expect(new GuidePlayer({ video, audioTracks }).track?.id).toBe(chosen);
});

test('a start waits for picture and sound, and a second click changes nothing', async () => {
  const player = new GuidePlayer({ video, audioTracks: tracks });
  const [picture, sound] = [media(), media()];
  Object.assign(player, { video: picture.element, audio: sound.element });

  const start = player.start();
  await player.start();
  picture.resolve();
  await expect.poll(() => sound.element.play).toHaveBeenCalledOnce();
  expect(player.isStarting).toBe(true);
  sound.resolve();
  await start;
  expect(player).toMatchObject({ isStarting: false, hasStarted: true, error: undefined });
  expect(picture.element.play).toHaveBeenCalledOnce();
});

test.each([
  ['the player ended itself', 'AbortError', undefined],
  ['the browser refused', 'NotAllowedError', 'help.player.notStarted']
])('a start that fails because %s', async (_promise, name, error) => {
  const player = new GuidePlayer({ video });
  const picture = media();
  player.video = picture.element;
  const start = player.start();
  picture.reject(new DOMException('', name));
  await start;
  expect(player).toMatchObject({ isStarting: false, error });
});

test('without a drawn player the user is told, and what has no video isn’t started', async () => {
  const player = new GuidePlayer({ video });
  await player.start();
  expect(player).toMatchObject({ hasStarted: false, error: 'help.player.notReady' });
  const pending = new GuidePlayer({});
  await pending.start();
  expect(pending).toMatchObject({ hasStarted: false, error: undefined });
});

test('the sound goes where the picture is', () => {
  const player = new GuidePlayer({ video, audioTracks: tracks });
  const [picture, sound] = [media(), media()];
  Object.assign(picture.element, {
    currentTime: 8,
    playbackRate: 2,
    volume: 0.5,
    muted: false,
    paused: true
  });
  Object.assign(sound.element, { currentTime: 3 });
  Object.assign(player, { video: picture.element, audio: sound.element });
  player.followVideo();
  expect(sound.element).toMatchObject({ currentTime: 8, playbackRate: 2, volume: 0.5 });
  expect(sound.element.pause).toHaveBeenCalled();
});
