import { drawingSeen } from "@app/state/drawing/front";
import { AskedFor } from "@app/widgets/dialog-shell/askedFor";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { wait } from "@quorvel/core/events/wait";
import { type ComponentType, useEffect, useEffectEvent, useState } from "react";
import { firstPictureShown } from "./firstPicture";
import { Guarded } from "./Guarded";

interface LaterOptions {
  /** The first picture may wait for what it asks. */
  readonly isUrgent?: boolean;
}

/** What a view needs before it can be shown whole. */
export interface Preparation {
  readonly isReady: () => boolean;
  readonly prepare: () => Promise<unknown>;
}

/** Whoever waits longer for what is read sees the view, which says what for. */
const MOST_READING_MS = 300;

/** What a view shows that has to be read first, by code that is fetched when it is used. */
export function readFirst(load: () => Promise<Preparation>): Preparation {
  let reading: Preparation | null = null;
  const prepare = async () => {
    reading ??= await load();
    await reading.prepare();
  };
  return {
    isReady: () => reading?.isReady() ?? false,
    prepare: () => Promise.race([prepare(), wait(MOST_READING_MS)]),
  };
}

/** Views whose code nobody has asked for yet. */
const unfetched = new Set<Preparation>();

/**
 * A view whose code comes after the first picture: in idle time, or when the view is first shown. Its place stays empty
 * until then. Code that couldn't be fetched is asked for again.
 *
 * React's own `lazy` isn't used, as it holds back what comes after an empty place for 300 ms.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { isUrgent = false }: LaterOptions = {},
): ComponentType<Props> & Preparation {
  let View: ComponentType<Props> | null = null;
  let fetching: Promise<void> | null = null;
  const fetchView = async () => {
    try {
      if (!isUrgent) await firstPictureShown();
      View = await load();
    } catch (error) {
      fetching = null;
      throw error;
    }
  };
  const code: Preparation = {
    isReady: () => View !== null,
    prepare() {
      unfetched.delete(view);
      fetching ??= fetchView();
      return fetching;
    },
  };
  // biome-ignore lint/correctness/noComponentHookFactories: each view is made once, when its module loads
  function Latest(props: Props) {
    const [fetched, setFetched] = useState<{ readonly failure?: unknown } | null>(null);
    const [asked] = useState(() => ({ seen: drawingSeen() }));
    useEffect(() => {
      if (View) asked.seen = null; // what opens later in the view was asked for later
    });
    useEffect(() => {
      if (View) return;
      let isShown = true;
      code.prepare().then(
        () => isShown && setFetched({}),
        (failure) => isShown && setFetched({ failure }),
      );
      return () => {
        isShown = false;
      };
    }, []);
    if (fetched && "failure" in fetched) throw fetched.failure;
    return (
      View && (
        <AskedFor value={asked}>
          <View {...props} />
        </AskedFor>
      )
    );
  }
  // biome-ignore lint/correctness/noComponentHookFactories: the same
  function Later(props: Props) {
    return (
      <Guarded>
        <Latest {...props} />
      </Guarded>
    );
  }
  const view = Object.assign(Later, code);
  if (!isUrgent) unfetched.add(view);
  return view;
}

/**
 * Fetches the code of all views, one after the other while the page has nothing to do, so that each opens at once. Begins
 * with those that people open first.
 */
export async function fetchViewsWhenIdle(first: readonly Preparation[]): Promise<void> {
  for (;;) {
    await idleMoment();
    // The code of one view may bring others.
    const next = first.find((view) => unfetched.has(view)) ?? [...unfetched][0];
    if (!next) return;
    await next.prepare().catch(() => {}); // whoever shows the view asks again, and tells what is wrong
  }
}

/** Takes what is to be shown, and gives what is: what was there before stays until all is ready that the next one needs. */
export function useOnceReady<Shown>(next: Shown, needed: readonly Preparation[], before = next): Shown {
  const [shown, setShown] = useState(before);
  const isReady = shown === next || needed.every((need) => need.isReady());
  if (isReady && shown !== next) setShown(next);
  const prepare = useEffectEvent(() => Promise.all(needed.map((need) => need.prepare())));
  useEffect(() => {
    if (isReady) return;
    let isNext = true;
    // A view that can't be prepared is shown all the same: it tells what is wrong.
    const show = () => isNext && setShown(next);
    prepare().then(show, show);
    return () => {
      isNext = false;
    };
  }, [isReady, next]);
  return isReady ? next : shown;
}
