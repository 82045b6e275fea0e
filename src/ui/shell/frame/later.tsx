import { type ComponentType, useEffect, useState } from "react";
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

/** What a view needs that is read out of a drawing. */
export function soon({ isReady, prepare }: Preparation): Preparation {
  const tooLate = () => new Promise((resolve) => setTimeout(resolve, MOST_READING_MS));
  return { isReady, prepare: () => Promise.race([prepare(), tooLate()]) };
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
  const code: Preparation = {
    isReady: () => View !== null,
    async prepare() {
      unfetched.delete(code);
      if (!isUrgent) await firstPictureShown();
      View = await load();
    },
  };
  if (!isUrgent) unfetched.add(code);
  // biome-ignore lint/correctness/noComponentHookFactories: each view is made once, when its module loads
  function Latest(props: Props) {
    const [fetched, setFetched] = useState<{ readonly failure?: unknown } | null>(null);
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
    return View && <View {...props} />;
  }
  // biome-ignore lint/correctness/noComponentHookFactories: the same
  function Later(props: Props) {
    return (
      <Guarded>
        <Latest {...props} />
      </Guarded>
    );
  }
  return Object.assign(Later, code);
}

/**
 * Fetches the code of all views, one after the other while the page has nothing to do, so that each opens at once. Begins
 * with those that people open first.
 */
export async function fetchViewsWhenIdle(first: readonly Preparation[]): Promise<void> {
  for (;;) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // The code of one view may bring others.
    const next = first.find((view) => unfetched.has(view)) ?? [...unfetched][0];
    if (!next) return;
    await next.prepare().catch(() => {}); // whoever shows the view asks again, and tells what is wrong
  }
}

/** Takes the name of what is to be shown, and gives that of what is: what was there stays until the next is ready. */
export function useOnceReady<Name extends string | null>(next: Name, needed: Preparation | null | undefined): Name {
  const [shown, setShown] = useState(next);
  const isReady = shown === next || !needed || needed.isReady();
  if (isReady && shown !== next) setShown(next);
  useEffect(() => {
    if (isReady) return;
    let isNext = true;
    // A view that can't be prepared is shown all the same: it tells what is wrong.
    const show = () => isNext && setShown(next);
    needed.prepare().then(show, show);
    return () => {
      isNext = false;
    };
  }, [isReady, next, needed]);
  return isReady ? next : shown;
}
