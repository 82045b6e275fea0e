import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import type { Turn } from "@app/state/drawing/turns";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectContainsPoint, rectFromTwoPoints, rectUnion } from "@quorvel/core/geometry/rect";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { PathObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { PageMap } from "@quorvel/editing/pages/sequence/pagePlan";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { reopenWith, reopenWithNewPages } from "../pages/command-frame/reopening";
import {
  assertContentUnlocked,
  dropContentHandle,
  keepContentHandle,
  openContentForEdit,
  openContentHandle,
  pageObjectsFor,
  pagePathsFor,
} from "./contentHandle";
import { type ContentObject, pageEditStore, runBusy } from "./redaction-marks/pageEditStore";

/** Where an object is chosen again after a change, since every change renumbers them. */
export interface ReselectPoint {
  readonly page: PageIndex;
  readonly at: Point;
  /** Where a text was, on a scan, its whole sheet lies: the next Delete would take that away. */
  readonly kind?: ContentObject["kind"];
}

export interface ContentCommandOptions {
  /** The page to go to afterwards; the current one when it is missing. */
  readonly page?: PageNumber;
  readonly reselect?: ReselectPoint | null;
  /** Where the pages went, when the change puts in or takes away some. */
  readonly map?: PageMap | null;
  /** The scales and viewports of new pages, counted as they are afterwards; with a map alone. */
  readonly scales?: readonly XmlElement[];
  /** Asked before anything changes: why it can't be done, as the sentence that the person is shown. */
  readonly refuse?: (document: PDFDocument) => Promise<string | null> | string | null;
  /** The turn of a caller that has one. */
  readonly within?: Turn;
}

/**
 * Changes what the pages of the drawing in front show, as one step that can be undone. Whatever the edit throws ends it, and
 * the drawing is as it was. False when it was not done: other work was busy, or it failed, which the person is told.
 */
export async function runContentCommand(
  label: string,
  edit: (document: PDFDocument) => unknown,
  { page, reselect = null, map = null, scales, refuse, within }: ContentCommandOptions = {},
): Promise<boolean> {
  const drawing = frontDrawing();
  const { tool } = appStore.get();
  const change = async () => {
    if (!map) assertContentUnlocked();
    const document = await openContentForEdit();
    const refusal = await refuse?.(document);
    if (refusal) {
      showToast(refusal, "error");
      return false;
    }
    dropContentHandle(); // nobody reads it while it changes
    await edit(document);
    const { collectGarbage, savePdf } = await import("@quorvel/editing/pages/frame");
    collectGarbage(document); // the content that was replaced
    const bytes = await savePdf(document);
    pageEditStore.set({ selected: null, path: null, editing: null, snip: null });
    await (map && scales
      ? reopenWithNewPages(label, bytes, { map, scales, sheetWays: new Map() })
      : reopenWith(label, bytes, map));
    keepContentHandle(bytes, document);
    if (page !== undefined) goTo(page);
    return true;
  };
  if (!(await runBusy(label, change, { within }))) return false;
  if (reselect && frontDrawing() === drawing) await selectObjectAt(reselect, tool);
  return true;
}

/** Room around an object that still counts as it, in page units. */
const REACH = 1;

/** Chooses the topmost text or picture at a point of a page, unless the person has gone on to another tool or text. */
export async function selectObjectAt({ page, at, kind }: ReselectPoint, tool: string): Promise<void> {
  const drawing = frontDrawing();
  await openContentHandle().catch(() => {}); // the list then tells why
  if (frontDrawing() !== drawing || appStore.get().tool !== tool || pageEditStore.get().editing) return;
  const object = pageObjectsFor(page)?.findLast(
    (one) => (kind ?? one.kind) === one.kind && rectContainsPoint(one.bounds, at, REACH),
  );
  if (!object) return;
  pageEditStore.set({ selected: { page, object } });
}

/** A share of a text's size: about the middle of its small letters. */
const ABOVE_BASELINE = 0.3;

/** The point by which an object is found again. */
export function objectAnchor(object: ContentObject): Point {
  const { x1, y1, x2, y2 } = object.bounds;
  const x = (x1 + x2) / 2;
  return { x, y: object.kind === "image" ? (y1 + y2) / 2 : object.origin.y + ABOVE_BASELINE * object.style.size };
}

/** Tells the person when letters had to be taken from another face than the one they chose. */
export function announceFaceSubstitution({
  substituted,
  face,
}: {
  readonly substituted: boolean;
  readonly face?: string | null;
}): void {
  if (!substituted || !face) return;
  setTimeout(() => showToast(`${face} used: the chosen font has no shapes for some of these letters.`));
}

/** In the window, for bars that keep clear of lines. */
export interface ChosenLinesBoxes {
  /** Around all chosen lines; null when none is in view. */
  readonly sel: Rect | null;
  /** Of the page's other lines. */
  readonly others: readonly Rect[];
}

export function chosenLinesClientBoxes(page: PageIndex, chosen: readonly PathObject[]): ChosenLinesBoxes {
  const paths = chosen.length > 0 ? pagePathsFor(page) : null;
  if (!paths) return { sel: null, others: [] };
  const ids = new Set(chosen.map(({ id }) => id));
  const boxOf = ({ bounds }: PathObject): Rect[] => {
    const box = clientBoxOnPage(page, bounds);
    return box ? [box] : [];
  };
  const boxes = chosen.flatMap(boxOf);
  return {
    sel: boxes.length > 0 ? boxes.reduce((all, box) => rectUnion(all, box)) : null,
    others: paths.filter(({ id }) => !ids.has(id)).flatMap(boxOf),
  };
}

/** An area of a page in the window, y downwards. Null while the page isn't laid out. */
export function clientBoxOnPage(page: PageIndex, { x1, y1, x2, y2 }: Rect): Rect | null {
  const engine = engineInFront();
  const [start, end] = [engine.pdfToClient(page, x1, y1), engine.pdfToClient(page, x2, y2)];
  return start && end ? rectFromTwoPoints(start, end) : null;
}

/** How many points of paper a unit of the page has, in which its texts store their sizes. */
export function userUnitOn(page: PageIndex): number {
  return engineInFront().readerSpace(page + 1)?.userUnit ?? 1;
}

/** How many pixels of the window a page unit has. */
export function clientScaleOnPage(page: PageIndex, { x, y }: Point): number {
  const engine = engineInFront();
  const [start, end] = [engine.pdfToClient(page, x, y), engine.pdfToClient(page, x + 100, y)];
  return start && end ? Math.max(0.05, pointDistance(start, end) / 100) : 1;
}
