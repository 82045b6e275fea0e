import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** The pages that the person has been at, to go back and forth between. Times are milliseconds. */
export interface PlaceHistory {
  readonly spots: readonly PageNumber[];
  /** The spot where the person is; -1 while there is none. */
  readonly at: number;
  readonly lastMs: number;
  /** Until then the page changes by a step of this history, which is no new spot. */
  readonly quietUntil: number;
}

export const NO_PLACES: PlaceHistory = { spots: [], at: -1, lastMs: 0, quietUntil: 0 };

const MAX_SPOTS = 100;
/** Pages that are turned faster leave one spot together. */
const PASSING_MS = 500;
const STEP_MS = 700;

export function recordPlace(history: PlaceHistory, page: PageNumber, now: number): PlaceHistory {
  const { spots, at, lastMs, quietUntil } = history;
  if (at < 0) return { ...history, spots: [page], at: 0, lastMs: now };
  if (now < quietUntil || page === spots[at]) return history;
  const isPassing = now - lastMs < PASSING_MS && at > 0 && at === spots.length - 1;
  const visited = [...spots.slice(0, isPassing ? at : at + 1), page].slice(-MAX_SPOTS);
  return { ...history, spots: visited, at: visited.length - 1, lastMs: now };
}

let history = NO_PLACES;
/** The pages that the history is of: others begin another one. */
let pageIds: readonly string[] | null = null;

/** To be called whenever the page may have changed. */
export function notePlace(): void {
  const drawing = frontDrawing();
  const { doc, page } = appStore.get();
  if (!drawing || doc.phase !== "ready") return;
  if (drawing.pageIds !== pageIds) {
    pageIds = drawing.pageIds;
    history = NO_PLACES;
  }
  history = recordPlace(history, page, performance.now());
}

export function stepPlaceHistory(direction: "back" | "forward"): void {
  notePlace();
  const at = history.at + (direction === "back" ? -1 : 1);
  const page = history.spots[at];
  if (page === undefined) {
    showToast(direction === "back" ? "There is no earlier view." : "There is no later view.");
    return;
  }
  const now = performance.now();
  history = { ...history, at, lastMs: now, quietUntil: now + STEP_MS };
  goTo(page);
}
