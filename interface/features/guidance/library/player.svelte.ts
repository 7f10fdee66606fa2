import { tick } from 'svelte';
import { isCancelled, type PlainMessageKey } from '#core/failures.ts';
import type { HelpAudioTrack } from './guide-facts.ts';
import type { HelpGuide } from './guides.ts';

type Playable = Pick<HelpGuide, 'video' | 'audioTracks'>;

/** Plays the video of one guide, with a separate sound track where the guide has some. */
export class GuidePlayer {
  hasStarted = $state(false);
  isStarting = $state(false);
  error = $state<PlainMessageKey>();
  track = $state.raw<HelpAudioTrack>();
  video = $state.raw<HTMLVideoElement>();
  audio = $state.raw<HTMLAudioElement>();
  readonly #guide: Playable;

  constructor(guide: Playable) {
    const { audioTracks = [] } = guide;
    this.#guide = guide;
    this.track = audioTracks.find((track) => track.default) ?? audioTracks[0];
  }

  start = async () => {
    if (!this.#guide.video || this.isStarting) return;
    this.hasStarted = true;
    this.isStarting = true;
    this.error = undefined;
    try {
      await tick();
      if (this.video) await this.#play(this.video);
      else this.error = 'help.player.notReady';
    } catch (error) {
      if (!isCancelled(error)) this.error = 'help.player.notStarted';
    }
    this.isStarting = false;
    if (this.error) this.hasStarted = false;
  };

  async #play(video: HTMLVideoElement) {
    video.load();
    if (this.track) this.audio?.load();
    await Promise.all([video.play(), this.track && this.audio?.play()]);
  }

  async chooseTrack(track: HelpAudioTrack | undefined) {
    this.track = track;
    await tick();
    this.followVideo();
  }

  /** The sound does what the picture does; a video with sound tracks is silent itself. */
  followVideo = () => {
    const { video, audio } = this;
    if (!video || !audio || this.isStarting) return;
    // Setting the time interrupts the sound for a moment, so only a real difference counts.
    if (Math.abs(audio.currentTime - video.currentTime) > 0.2) audio.currentTime = video.currentTime;
    audio.playbackRate = video.playbackRate;
    audio.volume = video.volume;
    audio.muted = video.muted;
    if (video.paused) audio.pause();
    else audio.play().catch(() => this.dropTrack());
  };

  /** The picture goes on without a sound that can't be loaded. */
  dropTrack = () => {
    this.track = undefined;
  };
}
