import { appStore } from "@app/state/app-store/appStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { allCommands } from "@app/ui/menus/testCommands";
import { fetchViewsWhenIdle } from "@app/widgets/late-views/later";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { wait } from "@quorvel/core/events/wait";
import { userEvent } from "vitest/browser";

/** They lie over all others. */
const LAYERS = "dialog[open], .pop:popover-open";
const VIEWS = `${LAYERS}, .panel, .card, [role=dialog]`;
/** They ask the browser for files, leave the page, or do their work without a view. */
const WITHOUT_VIEW =
  /^(?:Open|Open as a set|Open set file|Open the sample plan|Load markups|Create PDF|Save|Download|Export (?:markups|measurement)|Markups summary|Work together|Print|Full screen|Close drawing|Exit)\b/;
/** What a command shows comes in steps, as it reads the drawing between them. */
const STILL_MS = 120;
/** Some views never stand still. */
const MOST_WAITING_MS = 3000;

/** The dialog or popup that is open, or else the panels and cards that show. */
export function shownViews(): readonly HTMLElement[] {
  const shown = [...document.querySelectorAll<HTMLElement>(VIEWS)].filter((view) => view.checkVisibility());
  const layer = shown.findLast((view) => view.matches(LAYERS));
  return layer ? [layer] : shown;
}

export function viewName(view: Element): string {
  const section = view.querySelector("nav [aria-current='page']")?.textContent;
  return section ?? view.ariaLabel ?? view.querySelector("h2")?.textContent ?? view.className;
}

/**
 * For tests of the whole window: opens every dialog, panel and card that a command opens, and hands each over once. New
 * ones are among them by themselves.
 */
export async function forEachView(visit: (view: HTMLElement, name: string) => Promise<void>): Promise<void> {
  await fetchViewsWhenIdle([]); // a dialog whose code comes late would lie over the next view
  const seen = new Set<string>();
  const fresh = () => shownViews().filter((view) => !seen.has(viewName(view)));
  for (const { label, kind, disabled, run } of allCommands()) {
    if (disabled || kind !== undefined || WITHOUT_VIEW.test(label)) continue;
    run();
    await standstill();
    for (const view of fresh()) {
      seen.add(viewName(view));
      await visit(view, viewName(view));
    }
    await closeViews();
  }
}

/** Settles when nothing on the page has changed for so long. */
export async function standstill(stillMs = STILL_MS): Promise<void> {
  const begun = performance.now();
  let changed = begun;
  const observer = new MutationObserver(() => {
    changed = performance.now();
  });
  observer.observe(document, { attributes: true, characterData: true, childList: true, subtree: true });
  do {
    await wait(stillMs / 4);
    await idleMoment(MOST_WAITING_MS);
  } while (performance.now() - changed < stillMs && performance.now() - begun < MOST_WAITING_MS);
  observer.disconnect();
}

async function closeViews(): Promise<void> {
  for (let pressed = 0; pressed < 3 && document.querySelector("dialog[open], .pop"); pressed++) {
    await userEvent.keyboard("{Escape}");
  }
  const stuck = document.querySelector("dialog[open]");
  if (stuck) throw new Error(`Escape leaves "${viewName(stuck)}" open`);
  viewerStore.set({ dialog: null, readMode: false, presentation: false, help: false });
  appStore.set({ popup: null });
}
