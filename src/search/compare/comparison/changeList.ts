import type { IssuedSheet, SheetPair } from "@app/model/sheets/sheetPairs";
import type { CompareChange, ComparedSheet } from "@app/state/viewer-store/compareState";
import type { Matrix, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { viewToPageMatrix } from "@quorvel/core/geometry/page";
import { readerSpace, type ShownPage } from "@quorvel/core/geometry/readerSpace";
import { rectFromPoints, rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import type { ComparedSheets } from "../raster/sheetOverlay";
import type { WordChange } from "../word-difference/wordDiff";

export type PagePair = Pick<SheetPair, "old" | "new">;

/** What both drawings call their sheets, by page. */
export interface SheetNames {
  readonly old: readonly IssuedSheet[];
  readonly new: readonly IssuedSheet[];
}

/** The sheet that changes are listed for. */
export interface ListedSheet {
  readonly sheet: number;
  /** Empty for a sheet that only has its number. */
  readonly label: string;
  readonly pair: PagePair;
}

const MAX_REGIONS = 200;

export function listedSheets(pairs: readonly PagePair[], names: SheetNames | null): ListedSheet[] {
  return pairs.map((pair, index) => {
    const before = pair.old === null ? undefined : names?.old[pair.old];
    const after = pair.new === null ? undefined : names?.new[pair.new];
    const label = after?.number || before?.number || after?.title || before?.title || "";
    return { sheet: index + 1, label, pair };
  });
}

export function sheetInfoOf({ sheet, label, pair }: ListedSheet): ComparedSheet {
  const kind = pair.old === null ? "added" : pair.new === null ? "removed" : "matched";
  const page = pair.new ?? pair.old;
  const number = page === null ? sheet : pageNumberOf(page);
  return { label: label || String(number), number, kind };
}

function changeOn({ sheet, label, pair }: ListedSheet, suffix: string) {
  const [oldPage, newPage] = [pair.old, pair.new].map((page) => (page === null ? null : pageNumberOf(page)));
  return { id: `${sheet}-${suffix}`, sheet, label, oldPage: oldPage!, newPage: newPage!, before: "", after: "" };
}

/** For a sheet that only one of the drawings has. */
export function sheetChange(sheet: ListedSheet, area: Rect): CompareChange {
  return { ...changeOn(sheet, "sheet"), kind: "sheet", area };
}

/** "t" stands for text that is listed, "h" for text of another drawing, "o" for text outside the shared area. */
export type TextGroup = "t" | "h" | "o";

/** Areas lie on the revision, so that all changes of a sheet can be laid over each other. */
export function textChanges(
  sheet: ListedSheet,
  group: TextGroup,
  changes: readonly WordChange[],
  toRevised: Matrix | null,
): CompareChange[] {
  return changes.map(({ kind, before, after, beforeQuads, afterQuads }, index) => {
    const former = boxOf(beforeQuads);
    const area = boxOf(afterQuads) ?? (former && toRevised ? transformRect(toRevised, former) : former);
    return { ...changeOn(sheet, `${group}${index}`), kind, before, after, area };
  });
}

function boxOf(quads: readonly Quad[]): Rect | null {
  return quads.length > 0 ? rectUnionAll(quads.map(rectFromPoints)) : null;
}

export function drawingChanges(sheet: ListedSheet, { overlay, regions }: ComparedSheets): CompareChange[] {
  const toPage = viewToPageMatrix(overlay.view);
  return regions.slice(0, MAX_REGIONS).map(({ x, y, width, height, removed, added }, index) => {
    const area = transformRect(toPage, { x1: x, y1: y, x2: x + width, y2: y + height });
    return { ...changeOn(sheet, `d${index}`), kind: "drawing", area, removed, added };
  });
}

/** For reports, which tell where line work changed: the place on the revision as people have it before them. */
export function drawingChangeAsSeen(change: CompareChange, geometryOf: (page: PageIndex) => ShownPage): CompareChange {
  const { kind, area, newPage } = change;
  if (kind !== "drawing" || !area || newPage === null) return change;
  return { ...change, area: transformRect(readerSpace(geometryOf(newPage - 1)).fromPage, area) };
}
