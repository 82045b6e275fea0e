/*
 * Works out the box that a paragraph would take after an edit and compares it with the box it has
 * now. Only what the new box meets and the old one doesn't counts as a hit, so overlaps that are
 * there already don't block an edit. Page objects are compared by their bounds, and drawn paths by
 * their shape, but only when the paragraph gains lines. The paragraph's own runs and decorations
 * are left out of both.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { transformVector } from "@quorvel/core/geometry/matrix";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { inflateRect, moveRect, rectsIntersect, rectUnion } from "@quorvel/core/geometry/rect";
import { pathTouchesRect } from "@quorvel/editing/content/geometry/pathHitTests";
import { openPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { walkPagePaths } from "@quorvel/editing/content/objects/path-listing/pagePaths";
import { pageByIndex, pageResources } from "@quorvel/editing/content/stream/pageContents";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { flowedEdit } from "../flowing/flowText";
import { changedRtlLine } from "../right-to-left/changedLine";
import { hasRightToLeftChars } from "../right-to-left/editDirection";
import { layoutRightToLeft } from "../right-to-left/rtlLayout";
import { layoutText, textAnew, textMatrix } from "../textWriter/layoutText";
import { decorationIds } from "./decorations";
import type { BlockEdit, TextBlock } from "./textBlock";

/** Whether a paragraph has room for an edit. */
export interface BlockFit {
  /**
   * False also when the search for paths was incomplete, so `hits` can be empty although this is
   * false.
   */
  readonly fits: boolean;
  /** How many lines it would have, and how many it has. */
  readonly lines: number;
  readonly was: number;
  readonly bounds: Rect;
  /** The ids of what it would cover. */
  readonly hits: readonly string[];
  readonly work: { readonly paths: number; readonly forms: number; readonly partial: boolean };
}

/** Objects that touch don't cover one another. */
const TOUCHING = 0.5;
/**
 * Stands in for a walk that wasn't needed: it has no paths and isn't partial, so it can't turn
 * down an edit.
 */
const NO_WALK = { paths: [], made: 0, opened: 0, unopened: 0, partial: false } as const;

/**
 * Looks whether an edited paragraph would cover what it doesn't cover yet. Drawn lines are in the way of new lines of text
 * alone: on a plan hardly a room's number or a dimension could get one more letter otherwise.
 */
export function checkTextBlockFit(document: PDFDocument, block: TextBlock, edit: BlockEdit): BlockFit {
  const { lines, bounds } = editedBox(document, block, edit);
  const was = block.lines.length;
  // Both boxes shrink by 0.5 on each side, so a neighbour that reaches 0.3 into the new box isn't
  // covered.
  const [before, after] = [block.bounds, bounds].map((box) => inflateRect(box, -TOUCHING));
  const page = pageByIndex(document, block.page);
  const opened = openPageObjects(document, block.page);
  // Without the decorations, a paragraph that grows could run into its own underline.
  const own = new Set([...block.runs.map(({ id }) => id), ...decorationIds(opened.items, block)]);
  const covered = opened.objects.filter((object) => {
    return !own.has(object.id) && rectsIntersect(object.bounds, after) && !rectsIntersect(object.bounds, before);
  });
  const layer = { ops: opened.ops, items: opened.items, scope: new ResourceScope(document, pageResources(page)) };
  // Walking the paths is limited to the new box, and is left out when the number of lines stays or
  // falls.
  const walk = lines > was ? walkPagePaths(page, block.page, layer, { region: after, annotations: false }) : NO_WALK;
  const crossed = walk.paths.filter((path) => {
    return !own.has(path.id) && !path.clips && pathTouchesRect(path, after) && !pathTouchesRect(path, before);
  });
  // Forms that weren't opened may hold paths in the way, so they count as an incomplete search.
  const partial = walk.partial || walk.unopened > 0;
  const hits = [...covered, ...crossed].map(({ id }) => id);
  const fits = hits.length === 0 && !partial;
  if (fits) opened.leave();
  return { fits, lines, was, bounds, hits, work: { paths: walk.made, forms: walk.opened, partial } };
}

function editedBox(
  document: PDFDocument,
  block: TextBlock,
  edit: BlockEdit,
): { readonly lines: number; readonly bounds: Rect } {
  // The order matters: a flowed edit brings its own count and box, then a changed right-to-left
  // line keeps the count, and only what neither handles is laid out below.
  const flowed = flowedEdit(document, block, edit);
  if (flowed) return flowed;
  const changed = changedRtlLine(document, block, edit);
  if (changed) return { lines: block.lines.length, bounds: changed.bounds };
  const text = edit.text ?? block.text;
  const style = { ...block.style, ...edit.style };
  if (block.lines.length > 1 && hasRightToLeftChars(block.text + text)) {
    const layout = layoutRightToLeft(document, block, text, style, { keepAlignment: edit.alignChosen });
    // Without a layout the paragraph is taken to keep its lines, and so its box.
    const lines = layout?.count ?? block.lines.length;
    // From 2 lines to 4 at size 10 and spacing 1.2 this adds 24; fewer lines add nothing, so the
    // box never shrinks here.
    const added = Math.max(0, lines - block.lines.length) * style.size * style.lineSpacing;
    // Downwards as the text is read.
    const down = transformVector(textMatrix(ORIGIN, block.angle), { x: 0, y: -added });
    return { lines, bounds: rectUnion(block.bounds, moveRect(block.bounds, down.x, down.y)) };
  }
  const layout = layoutText(document, pageByIndex(document, block.page), textAnew(block, edit, style));
  return { lines: layout.lines.length, bounds: layout.bounds };
}
