/** The same text twice is only spoken twice when the region was empty in between. */
const PAUSE_MS = 30;
/** Browsers tell screen readers of changes at most that often: a region that comes together with its text isn't heard. */
const MOVED_MS = 200;

let region: HTMLElement | null = null;
let pending: ReturnType<typeof setTimeout> | undefined;
/** What came within the pause is spoken together, unless it has passed by then. */
let waiting: { readonly text: string; readonly isStillSo: () => boolean }[] = [];

/** Puts the place on the page from which screen readers speak. Gives the function that takes it away. */
export function openLiveRegion(): () => void {
  const element = document.createElement("div");
  element.className = "unseen";
  element.dataset.testid = "live-region";
  element.ariaLive = "polite";
  element.ariaAtomic = "true";
  document.body.append(element);
  region = element;
  return () => {
    clearTimeout(pending);
    waiting = [];
    element.remove();
    if (region === element) region = null;
  };
}

/** Has screen readers say something that others see. */
export function announceLive(text: string, isStillSo = () => true): void {
  const element = region;
  if (!element || !text) return;
  element.textContent = "";
  clearTimeout(pending);
  if (!waiting.some((other) => other.text === text)) waiting.push({ text, isStillSo });
  pending = setTimeout(() => speak(element), PAUSE_MS);
}

/** Nothing is heard from behind an open dialog, nor what a region holds when it comes: it moves first, and speaks then. */
function speak(element: HTMLElement): void {
  const place = [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;
  if (element.parentElement !== place) {
    place.append(element);
    pending = setTimeout(() => speak(element), MOVED_MS);
    return;
  }
  const current = waiting.filter(({ isStillSo }) => isStillSo());
  element.textContent = current.map(({ text }) => text).join(" ");
  waiting = [];
}
