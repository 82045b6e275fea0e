/** Pages of a file put under each other on one page. All that lies on them, or leads to them, goes along. */
import { checkLongPageStack } from "@app/widgets/view-aids/pageChoices";
import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { pageAnnotations } from "@quorvel/annotations/pdf/reading/markupEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { pageForm } from "@quorvel/editing/pages/output/imposition";
import { contentNumbers, drawnPage, uprightMatrix } from "@quorvel/editing/pages/output/pageDrawing";
import { applyPlanToDoc } from "@quorvel/editing/pages/sequence/apply-plan/applyPlan";
import { type PageInfo, pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { mapOfPlan, type PageMap, planSubset } from "@quorvel/editing/pages/sequence/pagePlan";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPage,
  type PDFRef,
} from "@quorvel/pdf/library/pdfLibrary";
import { leadDestinations } from "./leadDestinations";
import { moveAnnotation, moveCorners } from "./moveAnnotation";
import { movedMaps } from "./movedMaps";

export interface StackedPages {
  /** Where the long page stands. */
  readonly at: PageIndex;
  /** The long page is none of the old ones, and carries none. */
  readonly map: PageMap;
  readonly parts: ReadonlyMap<PageIndex, StackedPart>;
}

/** Where an old page is on the long one. */
export interface StackedPart {
  /** Takes a place on the old page to the long one. */
  readonly way: Matrix;
  readonly box: Rect;
}

interface PlacedPage {
  readonly page: PDFPage;
  readonly info: PageInfo;
  readonly way: Matrix;
}

/** What the first page keeps while it becomes the long one. */
const KEPT_KEYS = ["Type", "Parent", "AA"].map((key) => PDFName.of(key));

/** Puts the long page in the place of the first stacked one; the others go. After an error the document is of no use. */
export async function stackPages(document: PDFDocument, chosen: readonly PageIndex[]): Promise<StackedPages> {
  const indexes = [...new Set(chosen)];
  const pages = document.getPages();
  const infos = pageInfoOf(document);
  const units = indexes.map((index) => unitOf(pages[index]));
  const layout = checkLongPageStack(
    indexes.map((index, place) => ({
      width: infos[index].width * units[place],
      height: infos[index].height * units[place],
    })),
  );
  if ("message" in layout) throw new Error(layout.message);
  const { userUnit } = layout;
  const placed = indexes.map((index, place): PlacedPage => {
    const info = infos[index];
    const zoom = units[place] / userUnit;
    const { x, y } = layout.at[place];
    const way = composeMatrices(uprightMatrix(info), [zoom, 0, 0, zoom, x / userUnit, y / userUnit]);
    return { page: pages[index], info, way };
  });

  const at = Math.min(...indexes);
  const longPage = pages[at];
  const drawn = drawnStack(document, placed, layout);
  const annotations = movedAnnotations(placed, longPage.ref);
  const beads = movedBeads(placed, longPage.ref);
  const maps = placed.flatMap(({ page, way }) => movedMaps(page.node, way));
  leadDestinations(document, new Map(placed.map(({ page, ...place }) => [page.ref, place])), longPage.ref);

  const { node } = longPage;
  for (const key of node.keys()) if (!KEPT_KEYS.includes(key)) node.delete(key);
  for (const { page } of placed) for (const key of ["Annots", "B"]) page.node.delete(PDFName.of(key));
  for (const [key, value] of drawn.entries()) if (!KEPT_KEYS.includes(key)) node.set(key, value);
  // What the page tree says of cuts and turns isn't for this page.
  node.set(PDFName.of("CropBox"), node.get(PDFName.of("MediaBox"))!);
  node.set(PDFName.of("Rotate"), document.context.obj(0));
  if (userUnit > 1) node.set(PDFName.of("UserUnit"), document.context.obj(userUnit));
  if (annotations.length > 0) node.set(PDFName.of("Annots"), document.context.obj(annotations));
  if (beads.length > 0) node.set(PDFName.of("B"), document.context.obj(beads));
  if (maps.length > 0) node.set(PDFName.of("VP"), document.context.obj(maps));

  const staying = pages.flatMap((_, index) => (index === at || !indexes.includes(index) ? [index] : []));
  const plan = planSubset(pages.length, staying);
  await applyPlanToDoc(document, plan, []);
  const { oldToNew, newToOld, ...counts } = mapOfPlan(plan);
  const map = {
    ...counts,
    oldToNew: oldToNew.map((place, index) => (index === at ? null : place)),
    newToOld: newToOld.map((old) => (old === at ? null : old)),
  };
  const parts = placed.map(({ info, way }) => [info.index, { way, box: transformRect(way, info.cropBox) }] as const);
  return { at, map, parts: new Map(parts) };
}

function unitOf({ node }: PDFPage): number {
  const unit = numberEntry(node, "UserUnit") ?? 1;
  return unit > 0 ? unit : 1;
}

/** The entries of a page that shows the stack. */
function drawnStack(
  document: PDFDocument,
  placed: readonly PlacedPage[],
  size: { readonly width: number; readonly height: number },
): PDFDict {
  const { context } = document;
  const sameDocument = { copy: <Value extends PDFObject>(value: Value) => value };
  const forms: Record<string, PDFObject> = {};
  const content = placed.map(({ page, info, way }, place) => {
    forms[`Page${place}`] = context.register(pageForm(document, sameDocument, page, info));
    return `q ${contentNumbers(way, 6)} cm /Page${place} Do Q`;
  });
  return context.lookup(drawnPage(document, size, content.join("\n"), { XObject: forms }), PDFDict);
}

/** The annotations of all stacked pages. Each belongs to one page, even where a damaged file lists it on two. */
function movedAnnotations(placed: readonly PlacedPage[], longPage: PDFRef): PDFObject[] {
  const moved = new Set<PDFDict>();
  return placed.flatMap(({ page: { node }, info: { rotation }, way }) =>
    pageAnnotations(node).filter((stored) => {
      const annotation = node.context.lookup(stored);
      if (!(annotation instanceof PDFDict) || moved.has(annotation)) return false;
      moved.add(annotation);
      annotation.set(PDFName.of("P"), longPage);
      moveAnnotation(annotation, way, rotation);
      return true;
    }),
  );
}

/** The boxes of articles. */
function movedBeads(placed: readonly PlacedPage[], longPage: PDFRef): PDFObject[] {
  return placed.flatMap(({ page: { node }, way }) =>
    (arrayEntry(node, "B")?.asArray() ?? []).filter((stored) => {
      const bead = node.context.lookup(stored);
      if (!(bead instanceof PDFDict)) return false;
      bead.set(PDFName.of("P"), longPage);
      moveCorners(bead, "R", way);
      return true;
    }),
  );
}
