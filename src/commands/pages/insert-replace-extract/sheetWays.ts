import { openShownFile } from "@app/adapter/documents/lifecycle/shownFile";
import type { SheetWay, SheetWays } from "@app/drawings/drafts/pageWays";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { Matrix, PageRotation, Point, Size } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX, transformPoint, translationMatrix } from "@quorvel/core/geometry/matrix";
import { ORIGIN, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { type PageInfo, pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import type { TextRun } from "@quorvel/viewer/document/textRun";
import { isSameSheetSize } from "./sheetSizes";

type SheetPlace = Pick<PageInfo, "mediaBox" | "rotation" | "userUnit">;

const ROTATIONS: readonly PageRotation[] = [0, 90, 180, 270];
const SAME_PLACE = 0.01;
/** By which the proportions of two sheets may differ: those of the paper sizes are rounded to whole millimetres. */
const SAME_SHAPE = 0.005;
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
    for (const { index, carries, possible } of unsure) {
      const [before, after] = await Promise.all([backend.textRuns(carries), other.textRuns(index)]).catch(() => [
        [],
        [],
      ]);
      const { width, userUnit } = readerSpace(other.geometry(index));
      const shown = possible.all.map((sheet) => showingSameTexts(before, after, sheet, width / userUnit));
      ways.set(carries, shown.find((sheet) => sheet && !sheet.isMoved) ?? shown.find(Boolean) ?? possible.likely);
    }
  } finally {
    other.destroy().catch((error) => console.warn("The file was not closed as it should:", error));
  }
  return ways;
}

interface PossibleWays {
  readonly all: readonly SheetWay[];
  /** For sheets whose texts don't tell. */
  readonly likely: SheetWay;
}

function possibleWays(before: SheetPlace, after: SheetPlace): PossibleWays {
  const turned = (rotation: PageRotation) => wayBetween({ ...before, rotation }, after) ?? [];
  const isTurned = after.rotation !== before.rotation;
  // Where both fit, somebody has turned one of the pages by hand: all is in its place on the page.
  const usual = isTurned ? [after.rotation, before.rotation] : [before.rotation];
  const others = ROTATIONS.filter((rotation) => !usual.includes(rotation));
  return {
    all: [...usual, ...others].flatMap(turned),
    likely: (isTurned && usual.flatMap(turned).find(({ print }) => print === 1)) || wayFromCorner(before, after),
  };
}

/** What lay on the old sheet would else lie beside a new one that is stored in another way, where nobody finds it. */
function wayFromCorner(before: SheetPlace, after: SheetPlace): SheetWay {
  return { way: wayAsShown(...wholeSheets(before, after)), print: 1, isGuess: true };
}

/** Null for sheets of different shapes. */
function wayBetween(before: SheetPlace, after: SheetPlace): SheetWay | null {
  const [from, to] = wholeSheets(before, after);
  return isSameSheetSize(from, to) ? { way: wayAsShown(from, to), print: 1 } : wayToPrint(from, to);
}

function wholeSheets(before: SheetPlace, after: SheetPlace): [ReaderSpace, ReaderSpace] {
  const whole = (page: SheetPlace) => readerSpace({ ...page, cropBox: page.mediaBox });
  return [whole(before), whole(after)];
}

/** As far from the lower left corner as people see it. */
function wayAsShown(from: ReaderSpace, to: ReaderSpace): Matrix {
  const way = composeMatrices(from.fromPage, to.toPage);
  const isSame = way.every((value, place) => Math.abs(value - IDENTITY_MATRIX[place]) <= SAME_PLACE);
  return isSame ? IDENTITY_MATRIX : way;
}

function wayToPrint(from: ReaderSpace, to: ReaderSpace): SheetWay | null {
  const [across, up] = [to.width / from.width, to.height / from.height];
  if (Math.abs(across / up - 1) > SAME_SHAPE) return null;
  const print = printFactor(Math.sqrt(across * up));
  const centred = (size: Size, other: Size): Matrix => {
    const [x, y] = [(other.width - size.width * print) / 2, (other.height - size.height * print) / 2];
    return [print, 0, 0, print, x, y];
  };
  return { way: composeMatrices(from.fromPage, centred(from, to), to.toPage), print };
}

/** From one paper size to the next, prints are a half as large in area, or twice as large. */
function printFactor(measured: number): number {
  const usual = 2 ** (Math.round(Math.log2(measured) * 2) / 2);
  return Math.abs(measured / usual - 1) < SAME_SHAPE ? usual : measured;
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
