import { openShownFile } from "@app/adapter/documents/lifecycle/shownFile";
import type { SheetWays } from "@app/drawings/drafts/pageWays";
import { type PossibleWays, possibleWays, type SheetWay, wayBetween } from "@app/model/sheets/sheetWays";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX, transformPoint, translationMatrix } from "@quorvel/core/geometry/matrix";
import { ORIGIN, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import type { TextRun } from "@quorvel/viewer/document/textRun";

/** A print's texts lie where those of the original do, up to this share of its width. */
const SAME_TEXT_PLACE = 0.01;
const LEAST_TEXTS = 5;
const MOST_ASTRAY = 0.2;
/** A plan that has moved as a whole takes its texts along up to this share of the width. What is nearer hasn't moved. */
const SAME_MOVE = 0.001;
/** How far a plan is taken to have moved on its sheet from one revision to the next, as a share of the sheet's width. */
const MOST_MOVED = 0.1;
/** Texts that all stand closer together, as in a title block, don't tell where the plan lies. */
const LEAST_SPREAD = 0.25;

/**
 * People turn pages by hand, programs turn the same sheet, or count its places, in their own way, sets come as half-size
 * prints, and a plan moves on its sheet. For replaced pages whose new sheets differ in that, this tells where the places of
 * the old ones are.
 */
export async function waysToNewSheets(plan: PagePlan, source: Uint8Array): Promise<SheetWays> {
  const ways = new Map<PageIndex, SheetWay>();
  const carrying = plan.slots.flatMap((slot) =>
    slot.kind === "import" && slot.carries !== undefined ? [{ index: slot.index, carries: slot.carries }] : [],
  );
  const backend = engineInFront().engineHandles()?.backend;
  if (carrying.length === 0 || !backend) return ways;
  const sheets = pageInfoOf(await loadPdf(source));
  const marked = new Set([...appStore.get().markups, ...measureStore.get().viewports].map(({ page }) => page - 1));
  const unsure: { readonly index: PageIndex; readonly carries: PageIndex; readonly possible: PossibleWays }[] = [];
  for (const { index, carries } of carrying) {
    await backend.readPage(carries).catch(() => {}); // until then a big drawing takes it to be like others
    const [before, after] = [backend.geometry(carries), sheets[index]];
    if (!after) continue;
    const asShown = wayBetween(before, after);
    if (before.rotation !== after.rotation || asShown?.print !== 1) {
      const possible = possibleWays(before, after);
      if (possible.all.length > 0) unsure.push({ index, carries, possible });
      else ways.set(carries, possible.likely);
    } else if (marked.has(carries)) {
      unsure.push({ index, carries, possible: { all: [asShown], likely: asShown } });
    } else if (asShown.way !== IDENTITY_MATRIX) ways.set(carries, asShown);
  }
  if (unsure.length === 0) return ways;
  const { backend: other } = await openShownFile(source, { name: "The file" });
  try {
    for (const [done, { index, carries, possible }] of unsure.entries()) {
      pagePanelStore.set({ progress: { done, total: unsure.length } });
      const read = { withoutAdvances: true };
      const texts = Promise.all([backend.textRuns(carries, read), other.textRuns(index, read)]);
      const [before, after] = await texts.catch(() => [[], []]);
      const { width, userUnit } = readerSpace(other.geometry(index));
      const shown = possible.all.map((sheet) => showingSameTexts(before, after, sheet, width / userUnit));
      ways.set(carries, shown.find((sheet) => sheet && !sheet.isMoved) ?? shown.find(Boolean) ?? possible.likely);
    }
  } finally {
    pagePanelStore.set({ progress: null });
    other.destroy().catch((error) => console.warn("The file was not closed as it should:", error));
  }
  return ways;
}

/**
 * A larger sheet can also be for a plan that has grown: only its texts tell that all of it was made larger. They also tell how
 * far the plan has moved. Null where they lie elsewhere. `width` is that of the new sheet, in units of its page.
 */
function showingSameTexts(
  before: readonly TextRun[],
  after: readonly TextRun[],
  { way, print }: SheetWay,
  width: number,
): SheetWay | null {
  const places = textPlaces(after);
  const pairs = [...textPlaces(before)].flatMap(([text, place]) => {
    const there = places.get(text);
    const expected = transformPoint(way, place);
    return there ? [{ expected, move: subtractPoints(there, expected) }] : [];
  });
  if (pairs.length < LEAST_TEXTS) return null;
  const fits = (all: Point, reach: number) => {
    const astray = pairs.filter(({ move }) => pointDistance(move, all) > width * reach).length;
    return astray <= pairs.length * MOST_ASTRAY;
  };
  const move = { x: middleOf(pairs.map(({ move }) => move.x)), y: middleOf(pairs.map(({ move }) => move.y)) };
  const distance = pointDistance(move, ORIGIN);
  const part = rectFromPoints(pairs.map(({ expected }) => expected));
  const isSpread = Math.max(rectWidth(part), rectHeight(part)) >= width * LEAST_SPREAD;
  const hasMoved = isSpread && distance > width * SAME_MOVE && fits(move, SAME_MOVE);
  if (!hasMoved && fits(ORIGIN, SAME_TEXT_PLACE)) return { way, print };
  if (!isSpread || distance > width * MOST_MOVED || !fits(move, SAME_TEXT_PLACE)) return null;
  return { way: composeMatrices(way, translationMatrix(move.x, move.y)), print, isMoved: true };
}

function middleOf(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
}

/** Where the texts begin that a page has only once. */
function textPlaces(runs: readonly TextRun[]): ReadonlyMap<string, Point> {
  const places = new Map<string, Point | null>();
  for (const { text, matrix } of runs) {
    const word = text.trim();
    if (word) places.set(word, places.has(word) ? null : { x: matrix[4], y: matrix[5] });
  }
  return new Map([...places].flatMap(([text, place]) => (place ? [[text, place] as const] : [])));
}
