import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { wait } from "@quorvel/core/events/wait";

/** The shell's drawings come a moment after the page can open them. */
const NO_DRAWING_MS = 150;
/** Nobody waits longer for what isn't on the screen yet. */
const MOST_MS = 3000;

let hold: Promise<void> | null = null;

/** Settles when the code of views that come late may be fetched. */
export function firstPictureShown(): Promise<void> {
  return hold ?? Promise.resolve();
}

/** Has late views wait until the page's first drawings show a picture, or the person does anything. */
export function putPictureFirst(opening: Promise<unknown>): void {
  const ends = [firstPicture(opening).catch(() => {}), wait(MOST_MS), firstInput()];
  hold = Promise.race(ends).then(() => {
    hold = null;
  });
}

async function firstPicture(opening: Promise<unknown>): Promise<void> {
  await opening.catch(() => {}); // whoever opens them tells that
  if (appStore.get().doc.phase === "empty") await wait(NO_DRAWING_MS);
  while (appStore.get().doc.phase === "loading") await nextChange();
  if (appStore.get().doc.phase === "ready") await engineInFront().engineHandles()?.viewer.whenFirstPainted;
}

function nextChange(): Promise<void> {
  return new Promise((resolve) => {
    const stop = appStore.subscribe(() => {
      stop();
      resolve();
    });
  });
}

function firstInput(): Promise<void> {
  return new Promise((resolve) => {
    for (const kind of ["pointerdown", "keydown"]) {
      window.addEventListener(kind, () => resolve(), { once: true, capture: true });
    }
  });
}
