import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { Article } from "@app/state/engine-access/hooks/interfaceHooks";
import { restoreView, type ViewBefore, viewNow } from "./restoredView";

interface Reading extends ViewBefore {
  readonly article: Article;
  readonly bead: number;
  /** The pages as they were at the start: when others stand there, the beads are no longer right. */
  readonly pageIds: Drawing["pageIds"];
}

let reading: Reading | null = null;

/** Shows an article from its first bead on. Another one that is being read ends, and its way back is kept. */
export function startArticleReading(article: Article): void {
  const drawing = frontDrawing();
  if (!drawing || article.beads.length === 0) return;
  const start = isStillThere(reading) ? reading : { ...viewNow(drawing), pageIds: drawing.pageIds };
  reading = { ...start, article, bead: 0 };
  showBead(reading);
  showToast(`Reading "${article.title}". Enter goes on, Shift+Enter back, Esc ends.`);
}

export function isReadingArticle(): boolean {
  return isStillThere(reading);
}

export function stepArticle(step: 1 | -1): void {
  if (!isStillThere(reading)) {
    reading = null;
    return;
  }
  const bead = reading.bead + step;
  if (bead < 0) showToast("That is the start of the article.");
  else if (bead >= reading.article.beads.length) showToast("That is the end of the article. Esc ends it.");
  else {
    reading = { ...reading, bead };
    showBead(reading);
  }
}

/** Goes back to where the reading began. */
export function endArticleReading(): void {
  const ended = reading;
  reading = null;
  if (!isStillThere(ended)) return;
  restoreView(ended);
}

function isStillThere(started: Reading | null): started is Reading {
  return started !== null && frontDrawing() === started.drawing && started.drawing.pageIds === started.pageIds;
}

function showBead({ article, bead }: Reading): void {
  const { page, rect } = article.beads[bead]!;
  callEngine("Reading", (adapter) => adapter.engineHandles()?.viewer.scrollToRect(page, rect, { fit: true }));
}
