import { currentBytes } from "@app/commands/pages/command-frame/drawingBytes";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PageAction } from "@quorvel/editing/pages/navigation/pageActionRules";
import { pageActionsState } from "./pageActionsState";
import { readPageActionsCached } from "./readingActions";

/** The drawing may be saved while its actions are read: so often they are read again. */
const MAX_RETRIES = 3;

/** What is shown. Edits of the pages give the drawing other names for them. */
interface ShownPage {
  readonly drawing: Drawing | null;
  readonly pageIds: Drawing["pageIds"] | undefined;
  readonly page: PageNumber;
}

/**
 * Runs what pages do when the person leaves one and comes to another. Opening and closing a drawing and changing its pages
 * run nothing.
 */
class PageWatcher {
  #shown = shownPage();
  /** The next page is one that an action went to, which runs nothing by itself. */
  #skipsNext = false;

  /** Another drawing is in front, or this one again. */
  readonly start = (): void => {
    this.#shown = shownPage();
    this.#skipsNext = false;
  };

  readonly follow = (): void => {
    const left = this.#shown;
    const shown = shownPage();
    if (isSamePages(left, shown) && left.page === shown.page) return;
    this.#shown = shown;
    if (!isSamePages(left, shown) || appStore.get().doc.phase !== "ready") return;
    if (this.#skipsNext) this.#skipsNext = false;
    else void this.#run(left.page, shown);
  };

  async #run(left: PageNumber, shown: ShownPage, retries = 0): Promise<void> {
    const bytes = currentBytes();
    const actions = await readPageActionsCached();
    if (this.#shown !== shown) return;
    if (currentBytes() !== bytes) {
      if (retries < MAX_RETRIES) await this.#run(left, shown, retries + 1);
      return;
    }
    this.#runAction(actions[left - 1]?.close);
    this.#runAction(actions[shown.page - 1]?.open);
  }

  #runAction(action: PageAction | null | undefined): void {
    const { page, doc } = appStore.get();
    if (action?.kind === "uri") pageActionsState.set({ link: action.uri });
    if (action?.kind !== "goto" || action.page === page - 1 || !doc.pages[action.page]) return;
    this.#skipsNext = true;
    goTo(action.page + 1);
  }
}

function shownPage(): ShownPage {
  const drawing = frontDrawing();
  return { drawing, pageIds: drawing?.pageIds, page: appStore.get().page };
}

function isSamePages(a: ShownPage, b: ShownPage): boolean {
  return a.drawing !== null && a.drawing === b.drawing && a.pageIds === b.pageIds;
}

/** Gives the function that ends it. */
export function watchPageActions(): () => void {
  const watcher = new PageWatcher();
  const offs = [appStore.subscribe(watcher.follow), onFrontChange(watcher.start)];
  return () => {
    for (const off of offs) off();
  };
}
