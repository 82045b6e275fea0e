import type { SheetWays } from "@app/drawings/drafts/pageWays";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { type PageInfo, pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import { isSameSheetSize } from "./sheetSizes";

type SheetPlace = Pick<PageInfo, "mediaBox" | "rotation" | "userUnit">;

const SAME_PLACE = 0.01;

/**
 * Programs turn the same sheet, or count its places, in their own way. For replaced pages whose new sheets differ in that,
 * this tells where the places of the old ones are.
 */
export async function waysToNewSheets(plan: PagePlan, source: Uint8Array): Promise<SheetWays> {
  const ways = new Map<PageIndex, Matrix>();
  const carrying = plan.slots.flatMap((slot) =>
    slot.kind === "import" && slot.carries !== undefined ? [{ index: slot.index, carries: slot.carries }] : [],
  );
  const backend = engineInFront().engineHandles()?.backend;
  if (carrying.length === 0 || !backend) return ways;
  const sheets = pageInfoOf(await loadPdf(source));
  for (const { index, carries } of carrying) {
    await backend.readPage(carries).catch(() => {}); // until then a big drawing takes it to be like others
    const way = sheets[index] && wayBetween(backend.geometry(carries), sheets[index]);
    if (way) ways.set(carries, way);
  }
  return ways;
}

/** Null for sheets of different sizes, and where nothing moves. */
function wayBetween(before: SheetPlace, after: SheetPlace): Matrix | null {
  const [from, to] = [before, after].map((page) => readerSpace({ ...page, cropBox: page.mediaBox }));
  if (!isSameSheetSize(from, to)) return null;
  const way = composeMatrices(from.fromPage, to.toPage);
  return way.some((value, place) => Math.abs(value - IDENTITY_MATRIX[place]) > SAME_PLACE) ? way : null;
}
