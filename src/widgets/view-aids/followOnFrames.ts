const WAKING_EVENTS = [
  ...["scroll", "wheel", "pointerdown", "pointermove", "pointerup", "keydown", "keyup"],
  ...["resize", "transitionend", "animationend"],
];

interface FollowOptions {
  /** Frames without a change after which it rests. */
  readonly settle?: number;
  /** The events of the window that wake it. */
  readonly wakeOn?: readonly string[];
}

export interface FrameFollower {
  wake(): void;
  stop(): void;
  readonly running: boolean;
}

/** Calls `measure` on every frame for as long as it tells of changes, and again from the next thing that happens on. */
export function followOnFrames(
  measure: () => boolean,
  { settle = 6, wakeOn = WAKING_EVENTS }: FollowOptions = {},
): FrameFollower {
  let frame: number | null = null;
  let still = 0;
  const look = () => {
    still = measure() ? 0 : still + 1;
    frame = still < Math.max(1, settle) ? requestAnimationFrame(look) : null;
  };
  const wake = () => {
    still = 0;
    frame ??= requestAnimationFrame(look);
  };
  const options = { capture: true, passive: true };
  for (const event of wakeOn) window.addEventListener(event, wake, options);
  wake();
  return {
    wake,
    stop() {
      if (frame !== null) cancelAnimationFrame(frame);
      frame = null;
      for (const event of wakeOn) window.removeEventListener(event, wake, options);
    },
    get running() {
      return frame !== null;
    },
  };
}
