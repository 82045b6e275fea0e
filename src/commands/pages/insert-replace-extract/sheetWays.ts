import { openShownFile } from "@app/adapter/documents/lifecycle/shownFile";
import type { SheetWay, SheetWays } from "@app/drawings/drafts/pageWays";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Matrix, PageRotation, Point, Size } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX, transformPoint } from "@quorvel/core/geometry/matrix";
import { pointDistance } from "@quorvel/core/geometry/point";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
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

/**
 * People turn pages by hand, programs turn the same sheet, or count its places, in their own way, and sets come as half-size
 * prints. For replaced pages whose new sheets differ in that, this tells where the places of the old ones are.
 */
export async function waysToNewSheets(plan: PagePlan, source: Uint8Array): Promise<SheetWays> {
  const ways = new Map<PageIndex, SheetWay>();
  const carrying = plan.slots.flatMap((slot) =>
    slot.kind === "import" && slot.carries !== undefined ? [{ index: slot.index, carries: slot.carries }] : [],
  );
  const backend = engineInFront().engineHandles()?.backend;
  if (carrying.length === 0 || !backend) return ways;
  const sheets = pageInfoOf(await loadPdf(source));
  const unsure: { readonly index: PageIndex; readonly carries: PageIndex; readonly possible: PossibleWays }[] = [];
  for (const { index, carries } of carrying) {
    await backend.readPage(carries).catch(() => {}); // until then a big drawing takes it to be like others
    const [before, after] = [backend.geometry(carries), sheets[index]];
    if (!after) continue;
    const asShown = wayBetween(before, after);
    if (before.rotation !== after.rotation || asShown?.print !== 1) {
      const possible = possibleWays(before, after);
      if (possible.all.length > 0) unsure.push({ index, carries, possible });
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
      const reach = readerSpace(other.geometry(index)).width * SAME_TEXT_PLACE;
      const sheet = possible.all.find(({ way }) => showsSameTexts(before, after, way, reach)) ?? possible.likely;
      if (sheet) ways.set(carries, sheet);
    }
  } finally {
    other.destroy().catch((error) => console.warn("The file was not closed as it should:", error));
  }
  return ways;
}

interface PossibleWays {
  readonly all: readonly SheetWay[];
  /** For sheets whose texts don't tell. */
  readonly likely: SheetWay | undefined;
}

function possibleWays(before: SheetPlace, after: SheetPlace): PossibleWays {
  const turned = (rotation: PageRotation) => wayBetween({ ...before, rotation }, after) ?? [];
  const isTurned = after.rotation !== before.rotation;
  // Where both fit, somebody has turned one of the pages by hand: all is in its place on the page.
  const usual = isTurned ? [after.rotation, before.rotation] : [before.rotation];
  const others = ROTATIONS.filter((rotation) => !usual.includes(rotation));
  return {
    all: [...usual, ...others].flatMap(turned),
    likely: isTurned ? usual.flatMap(turned).find(({ print }) => print === 1) : undefined,
  };
}

/** Null for sheets of different shapes. */
function wayBetween(before: SheetPlace, after: SheetPlace): SheetWay | null {
  const [from, to] = [before, after].map((page) => readerSpace({ ...page, cropBox: page.mediaBox }));
  if (!isSameSheetSize(from, to)) return wayToPrint(from, to);
  const way = composeMatrices(from.fromPage, to.toPage);
  const isSame = way.every((value, place) => Math.abs(value - IDENTITY_MATRIX[place]) <= SAME_PLACE);
  return { way: isSame ? IDENTITY_MATRIX : way, print: 1 };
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

/** A larger sheet can also be for a plan that has grown: only its texts tell that all of it was made larger. */
function showsSameTexts(before: readonly TextRun[], after: readonly TextRun[], way: Matrix, reach: number): boolean {
  const places = textPlaces(after);
  const distances = [...textPlaces(before)].flatMap(([text, place]) => {
    const there = places.get(text);
    return there ? pointDistance(there, transformPoint(way, place)) : [];
  });
  const astray = distances.filter((distance) => distance > reach).length;
  return distances.length >= LEAST_TEXTS && astray <= distances.length * MOST_ASTRAY;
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
