import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import { pagePanelStore, waitForPagePanel } from "@app/state/panel-stores/pagePanelStore";
import { quadRects } from "@quorvel/annotations/geometry/bounds/markupBounds";
import { redactionStyleOf } from "@quorvel/annotations/model/data-records/redaction";
import type { RedactMarkup } from "@quorvel/annotations/model/markupRecord";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectUnion } from "@quorvel/core/geometry/rect";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { HighlightStyle } from "@quorvel/viewer/layers/markup-and-highlight/highlightLayer";
import { lettersIn, openContentHandle } from "../contentHandle";
import { redactionMarks } from "./marks";
import { pageEditStore } from "./pageEditStore";

/** Brings the list of marks up to date, with the texts and letters that they cover. */
export function syncRedactionMarks(): void {
  const marks = redactionMarks();
  if (isSameList(marks, pageEditStore.get().marks)) return;
  pageEditStore.set({ marks });
  showRedactionPreview(marks);
  for (const mark of marks) {
    const { kind, preview } = redactionStyleOf(mark);
    const isUnread = kind === "text" || (kind === "search" && preview === ""); // as it comes back from a draft
    if (isUnread && !pageEditStore.get().previews.has(mark.id)) void readPreview(mark);
  }
}

/** The pages may read differently now: what was read under marks is read again with the next `syncRedactionMarks`. */
export function forgetReadTexts(): void {
  pageEditStore.set(({ search }) => ({
    ...{ marks: [], previews: new Map() },
    search: { ...search, results: [], picked: [], ran: false, error: null },
  }));
  showRedactionPreview([]);
}

/** For another drawing. */
export function forgetRedactionMarks(): void {
  forgetReadTexts();
  pageEditStore.set({
    ...{ confirm: null, pageDialog: false },
    ...{ selected: null, path: null, editing: null, snip: null, regionColumns: null },
  });
}

async function readPreview(mark: RedactMarkup): Promise<void> {
  const put = (text: string) =>
    pageEditStore.set(({ previews }) => ({ previews: new Map(previews).set(mark.id, text) }));
  put("");
  const rects = quadRects(mark);
  if (rects.length === 0) return;
  const text = await engineInFront()
    .textInRect(
      mark.page + 1,
      rects.reduce((all, rect) => rectUnion(all, rect)),
    )
    .catch(() => "");
  if (text.trim() && pageEditStore.get().previews.has(mark.id)) put(text.trim());
}

const PREVIEW_WAIT_MS = 120;
const SLICE_MS = 12;
/** Widths are in points of paper. */
const LAYERS: Readonly<Record<string, HighlightStyle>> = {
  "redact-glyphs": { colour: { r: 232, g: 36, b: 36, a: 0.38 }, mode: "fill" },
  "redact-glyphs-ring": { colour: { r: 90, g: 0, b: 0, a: 1 }, mode: "outline", width: 1 },
};

let waiting: ReturnType<typeof setTimeout> | undefined;
let lastCall = 0;

/** Lights up the letters that applying the marks would take. Only the last of several calls counts. */
function showRedactionPreview(marks: readonly RedactMarkup[]): void {
  clearTimeout(waiting);
  const call = ++lastCall;
  const engine = engineFor(frontDrawing());
  // On a page that was just redacted the places of its letters would still tell what they were.
  if (marks.length === 0) {
    for (const layer of Object.keys(LAYERS)) engine.engineHandles()?.viewer.highlights.clear(layer);
  }
  waiting = setTimeout(() => {
    // Without the letters the marks themselves still show.
    lightLetters(marks, engine, () => call === lastCall).catch(() => {});
  }, PREVIEW_WAIT_MS);
}

async function lightLetters(
  marks: readonly RedactMarkup[],
  engine: DrawingEngine,
  isLast: () => boolean,
): Promise<void> {
  const rects = new Map<PageIndex, Rect[]>();
  for (const mark of marks) {
    if (redactionStyleOf(mark).kind === "page") continue;
    rects.set(mark.page, [...(rects.get(mark.page) ?? []), ...quadRects(mark)]);
  }
  const letters = new Map<PageIndex, readonly Quad[]>();
  // A drawing that is read by ranges is too big to be loaded for this.
  if (rects.size > 0 && engine.documentBytes()) {
    await openContentHandle();
    const pause = pauseEvery(SLICE_MS);
    for (const [page, areas] of rects) {
      await pause();
      if (pagePanelStore.get().busy) {
        await waitForPagePanel(); // a redaction needs the time, and takes the marks with it
        if (isLast()) await openContentHandle();
      }
      if (!isLast()) return;
      letters.set(page, lettersIn(page, areas));
    }
  }
  const highlights = isLast() ? engine.engineHandles()?.viewer.highlights : null;
  if (!highlights) return;
  for (const [layer, style] of Object.entries(LAYERS)) {
    highlights.clear(layer);
    for (const [page, quads] of letters) {
      const width = style.width && style.width / (engine.readerSpace(page + 1)?.userUnit ?? 1);
      highlights.set(page, layer, quads, { ...style, width });
    }
  }
}
