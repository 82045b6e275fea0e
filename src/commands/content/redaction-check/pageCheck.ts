/*
 * Checks what the renderer would still draw inside the redacted areas of a page. The letters are
 * compared with the areas first; then one walk through the drawing list looks at pictures and
 * paths, following the matrix and the open boxes as it goes. Findings ask for the redaction to be
 * applied again, while what can't be decided is noted as a limit. The letters beside the areas are
 * returned as shown and hidden text.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { isMatrix, multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { pointBetween } from "@quorvel/core/geometry/point";
import { inflateRect, rectArea, rectContainsRect, transformRect } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  flattenSegments,
  polygonRectOverlapArea,
  segmentRangeInRect,
} from "@quorvel/editing/content/geometry/pathCutting";
import type { PathSegment } from "@quorvel/editing/content/stream/interpreter";
import { DrawingListMatrixFollower, type DrawnGlyph, fontsOf } from "@quorvel/viewer/document/drawnGlyphs";
import {
  COMMON_OBJECT_PREFIX,
  OPERATION,
  PATH_PAINTING,
  PATH_STEP,
} from "@quorvel/viewer/document/renderer/operations";
import {
  ANNOTATION_MODE,
  type OperatorList,
  type RendererPage,
} from "@quorvel/viewer/document/renderer/rendererLibrary";
import { glyphsOf, isGlyphInside, linesOfGlyphs, textOfGlyphs } from "./checkedGlyphs";
import { pixelsUnder, readPicturePixels } from "./picturePixels";
import { readableUnder } from "./readableUnder";
import type { CheckArea, CheckNotes } from "./redactionFindings";

/** What a page shows beside its redacted areas. */
export interface PageTexts {
  /** With the terms that it shows as a picture, which only its hidden text tells. */
  readonly shown: string;
  /**
   * Invisible letters beside the areas that `readableUnder` didn't confirm. Letters of annotations
   * are in neither text.
   */
  readonly hidden: string;
  /** The page's object in the file. */
  readonly num: number | null;
}

/** With all markups and fields, also those that are hidden or only printed: whoever has the file can show them. */
export function drawingListOf(page: RendererPage): Promise<OperatorList> {
  return page.getOperatorList({ annotationMode: ANNOTATION_MODE.appearances, intent: "any" });
}

const MAX_SHOWN = 40;

/** Looks for what the renderer would still draw inside the areas of a page, and for the terms beside them. */
export async function checkPage(
  page: RendererPage,
  number: PageNumber,
  { areas, terms }: { readonly areas: readonly CheckArea[]; readonly terms: readonly string[] },
  notes: CheckNotes,
): Promise<PageTexts> {
  const list = await drawingListOf(page);
  const { glyphs, isWhole } = glyphsOf(list, await fontsOf(page, list));
  if (!isWhole) notes.limit(`page ${number} holds more letters than the check reads`);
  // Gathers letters over all areas, also those of the overlay, so that none of them counts as text
  // beside the areas.
  const left = new Set<DrawnGlyph>();
  for (const area of areas) {
    const inside = glyphs.filter((glyph) => isGlyphInside(glyph, area));
    for (const glyph of inside) left.add(glyph);
    const drawn = inside.filter(({ annotation }) => annotation === null);
    // Only the page's own letters can be the overlay. If they are, letters of annotations in the
    // area are still told; if not, everything inside is told together.
    const found = isOverlay(drawn, area.overlay) ? inside.filter(({ annotation }) => annotation !== null) : inside;
    if (found.length === 0) continue;
    const text = textOfGlyphs(found).slice(0, MAX_SHOWN);
    notes.add({
      ...{ kind: "text", page: number, detail: `text "${text}" is still inside a redaction area` },
      say: `Page ${number}: the text "${text}" is still inside a redaction area`,
      fix: { kind: "reapply", areas: [area] },
    });
  }
  await checkPicturesAndPaths(page, list, number, areas, notes);
  const beside = glyphs.filter((glyph) => !left.has(glyph) && glyph.annotation === null);
  const invisible = beside.filter(({ isVisible }) => !isVisible);
  // Invisible letters often lie over a scan that shows the same words. Those confirmed here move
  // from the hidden text to the shown one.
  const readable = await readableUnder(page, invisible, terms);
  return {
    shown: textOfGlyphs(beside.filter((glyph) => glyph.isVisible || readable.has(glyph))),
    hidden: textOfGlyphs(invisible.filter((glyph) => !readable.has(glyph))),
    num: page.ref?.num ?? null,
  };
}

/** The letters are those that the redaction wrote over the area, once or again and again, on as many lines as fit. */
function isOverlay(glyphs: readonly DrawnGlyph[], overlay = ""): boolean {
  const text = overlay.replace(/\s+/g, "");
  // Without overlay text no letter is excused. This also keeps the division below from having a
  // length of zero.
  if (text === "") return false;
  // A line may begin in the middle of the text, so there is one more copy than the letters need.
  // For "REDACTED" and 12 letters that is ceil(12 / 8) + 1 = 3 copies, and a line "ACTEDRED" is
  // found in them.
  const repeated = text.repeat(Math.ceil(glyphs.length / text.length) + 1);
  return linesOfGlyphs(glyphs).every((line) => repeated.includes(line.map((glyph) => glyph.text.trim()).join("")));
}

const PAINTINGS: ReadonlySet<unknown> = new Set(Object.values(PATH_PAINTING));
/**
 * These draw only the outline, so what matters is where the line runs and not what it encloses.
 */
const LINE_PAINTINGS: ReadonlySet<unknown> = new Set([PATH_PAINTING.stroke, PATH_PAINTING.closeAndStroke]);
/**
 * How far a shape may stick out of an area and still count as lying in it.
 */
const SLACK = 1.5;
/**
 * Keeps shapes that merely touch an area's edge from counting. It is also the least overlap, as an
 * area, for a filled shape.
 */
const INSET = 0.05;
/** A share of the area that only its own fill takes. */
const FILL_SHARE = 0.8;

async function checkPicturesAndPaths(
  page: RendererPage,
  { fnArray, argsArray }: OperatorList,
  number: PageNumber,
  areas: readonly CheckArea[],
  notes: CheckNotes,
): Promise<void> {
  const follower = new DrawingListMatrixFollower();
  const pictures = new PictureCheck(page, number, areas, notes);
  /** The boxes of the forms and groups that are open: nothing of them shows outside. */
  const boxes: (Rect | null)[] = [];
  // An area can only show what all open boxes let through. A box that is null limits nothing.
  const isShown = (area: Rect) => boxes.every((box) => !box || overlaps(box, area, INSET));
  // Never goes back to false: from the first annotation on, paths are no longer checked, but
  // pictures still are.
  let isAnnotation = false;
  for (let index = 0; index < fnArray.length; index++) {
    const [operation, args] = [fnArray[index], argsArray[index] ?? []];
    // Has to see every operation, also those that the switch ignores, or the matrix would be wrong
    // for all that follow.
    follower.follow(operation, args);
    const { ctm } = follower;
    switch (operation) {
      case OPERATION.beginAnnotation:
        isAnnotation = true;
        break;
      case OPERATION.beginForm:
        // Pushed even when it is null, so that the pop at the end takes the box that belongs to
        // it.
        boxes.push(placedBox(args[1], ctm));
        break;
      case OPERATION.beginGroup:
        boxes.push(groupBox(args[0], ctm));
        break;
      case OPERATION.endForm:
      case OPERATION.endGroup:
        boxes.pop();
        break;
      case OPERATION.paintPicture:
      case OPERATION.paintInlinePicture:
      case OPERATION.paintStencil:
        await pictures.look(args[0], ctm, operation === OPERATION.paintStencil);
        break;
      case OPERATION.paintPictureRepeatedly:
        for (const place of repeatedPlaces(args)) await pictures.look(args[0], multiplyMatrices(place, ctm));
        break;
      case OPERATION.constructPath:
        // The lines of a markup that stays, such as a cloud, may cross an area: they are nothing that was redacted.
        if (!isAnnotation && PAINTINGS.has(args[0])) checkPath(args, ctm, number, areas.filter(isShown), notes);
    }
  }
}

function placedBox(box: unknown, matrix: Matrix): Rect | null {
  const [x1, y1, x2, y2] = Array.from((box ?? []) as ArrayLike<number>);
  // With fewer than four numbers there is no box, and null means no limit.
  return y2 === undefined ? null : transformRect(matrix, { x1, y1, x2, y2 });
}

/** A group tells its box and its matrix before the form in it does, which then has no box. */
function groupBox(given: unknown, ctm: Matrix): Rect | null {
  const { matrix, bbox } = (given ?? {}) as { readonly matrix?: unknown; readonly bbox?: unknown };
  const own = Array.from((matrix ?? []) as ArrayLike<number>);
  // The group's own matrix comes before the current one. Without a valid one, the box is placed by
  // the current matrix alone.
  return placedBox(bbox, isMatrix(own) ? multiplyMatrices(own, ctm) : ctm);
}

/** Arguments: the picture, its width and height, and the lower left corners as a flat list. */
function repeatedPlaces([, width, height, corners]: readonly unknown[]): Matrix[] {
  const places: Matrix[] = [];
  const numbers = corners as ArrayLike<number>;
  // Takes the corners in pairs and leaves out a single number at the end. Width 5, height 4 and
  // corners 10, 20, 50, 20 give [5, 0, 0, 4, 10, 20] and [5, 0, 0, 4, 50, 20].
  for (let at = 0; at + 1 < (numbers?.length ?? 0); at += 2) {
    places.push([Number(width), 0, 0, Number(height), numbers[at], numbers[at + 1]]);
  }
  return places;
}

/**
 * A picture fills this square before its matrix is applied: [200, 0, 0, 100, 50, 60] places it
 * from 50 to 250 and from 60 to 160.
 */
const UNIT_SQUARE: Rect = { x1: 0, y1: 0, x2: 1, y2: 1 };

class PictureCheck {
  /** By picture and place: a sheet may draw the same one a thousand times. */
  readonly #seen = new Set<string>();

  constructor(
    private readonly page: RendererPage,
    private readonly number: PageNumber,
    private readonly areas: readonly CheckArea[],
    private readonly notes: CheckNotes,
  ) {}

  /**
   * The cheap test of the boxes comes first, then the memory of what was seen, and only then the
   * wait for the pixels.
   */
  async look(given: unknown, ctm: Matrix, isStencil = false): Promise<void> {
    const box = transformRect(ctm, UNIT_SQUARE);
    for (const area of this.areas) {
      if (!overlaps(box, area, 0)) continue;
      const id = idOf(given);
      if (id !== null) {
        // The matrix is part of the key because the same picture in another place can have other
        // pixels under the area. Pictures without an id are read each time.
        const key = `${id} ${area.x1} ${area.y1} ${ctm.join(" ")}`;
        if (this.#seen.has(key)) continue;
        this.#seen.add(key);
      }
      const pixels = readPicturePixels(id === null ? given : await this.#object(id), isStencil);
      // Stays null when the pixels couldn't be read, which ends in the note below and not in
      // silence.
      const state = pixels && pixelsUnder(pixels, ctm, area);
      const { number } = this;
      if (state === "left") {
        this.notes.add({
          ...{ kind: "image", page: number, detail: "image pixels are still under the area" },
          say: `Page ${number}: part of a picture is still under a redaction area`,
          fix: { kind: "reapply", areas: [area] },
        });
      } else if (state !== "clean") {
        const problem = pixels ? "be checked pixel by pixel" : "be read to check its pixels";
        this.notes.limit(`a picture under a redaction area on page ${number} could not ${problem}`);
      }
    }
  }

  /** Objects follow the drawing list, and a picture that failed never comes. */
  #object(id: string): Promise<unknown> {
    const { objs, commonObjs } = this.page;
    const objects = id.startsWith(COMMON_OBJECT_PREFIX) ? commonObjs : objs;
    // Resolves with null when the time is up. A picture that arrives later changes nothing, since
    // a promise settles only once.
    return new Promise((resolve) => {
      const patience = setTimeout(() => resolve(null), PICTURE_PATIENCE_MS);
      objects.get(id, (object) => {
        clearTimeout(patience);
        resolve(object);
      });
    });
  }
}

/**
 * Counts for one wait, not for the whole page.
 */
const PICTURE_PATIENCE_MS = 20_000;

/** Null where the operation brings the picture along. */
function idOf(given: unknown): string | null {
  if (typeof given === "string") return given;
  const data = (given as { readonly data?: unknown } | null)?.data;
  return typeof data === "string" ? data : null;
}

function checkPath(
  [painting, path, bounds]: readonly unknown[],
  ctm: Matrix,
  number: PageNumber,
  areas: readonly CheckArea[],
  notes: CheckNotes,
): void {
  if (!bounds) return; // an empty path
  const [x1, y1, x2, y2] = Array.from(bounds as ArrayLike<number>);
  const box = transformRect(ctm, { x1, y1, x2, y2 });
  // An area of 100 by 20 has 2000 square units, so a box from 1600 on is big.
  const isBig = (area: Rect) => rectArea(box) >= FILL_SHARE * rectArea(area);
  const isLine = LINE_PAINTINGS.has(painting);
  // A filled shape that covers most of an area and stays within it is taken for the area's own
  // fill. It is then passed over for the other areas as well, which it may touch where areas lie
  // side by side.
  if (!isLine && areas.some((area) => isWithin(box, area) && isBig(area))) return;
  for (const area of areas) {
    if (!overlaps(box, area, INSET)) continue;
    const lies = isWithin(box, area);
    const steps = (path as readonly unknown[] | undefined)?.[0] as ArrayLike<number> | undefined;
    // Only outlines get here with a big box inside the area: the frame around a redaction. Filled
    // ones have returned above.
    if (lies && isBig(area)) continue;
    // A box fully inside needs no closer look. Otherwise the path itself has to enter the area,
    // and where its steps aren't known the box alone decides.
    if (steps && !rectContainsRect(area, box) && !entersArea(steps, ctm, area, isLine)) continue;
    const [detail, say] = lies
      ? ["a shape lies inside the area (content left under it)", "a shape is still inside a redaction area"]
      : ["a line or shape crosses the area", "a line or shape still crosses a redaction area"];
    notes.add({
      ...{ kind: "vector", page: number, detail, say: `Page ${number}: ${say}` },
      fix: { kind: "reapply", areas: [area] },
    });
  }
}

/** The box alone doesn't tell: what a redaction has left of a path lies around the area. */
function entersArea(steps: ArrayLike<number>, ctm: Matrix, area: Rect, isLine: boolean): boolean {
  // Smaller than the area, so that a path cut exactly along its edge doesn't count as entering it.
  const inner = inflateRect(area, -INSET);
  return flattenSegments(segmentsOf(steps)).some(({ points, closed }) => {
    const placed = points.map((point) => transformPoint(ctm, point));
    // A filled shape can cover the area without any of its edges running through it, so the
    // overlap is measured.
    if (!isLine) return polygonRectOverlapArea(placed, inner) > INSET;
    // The first point is repeated to get the closing edge: a closed triangle has four points here
    // and three edges.
    const ring = closed ? [...placed, placed[0]] : placed;
    return ring.some((to, index) => index > 0 && segmentRangeInRect(ring[index - 1], to, inner) !== null);
  });
}

/**
 * Reads a flat list in which a step's code is followed by its coordinates: none for a close, six
 * for a curve, four for a quadratic one and two for a move or a line. Taking a wrong number would
 * shift everything after it.
 */
function segmentsOf(steps: ArrayLike<number>): PathSegment[] {
  const segments: PathSegment[] = [];
  let current: Point = { x: 0, y: 0 };
  let at = 0;
  const next = (): Point => ({ x: steps[at++], y: steps[at++] });
  while (at < steps.length) {
    const step = steps[at++];
    if (step === PATH_STEP.close) segments.push({ op: "Z" });
    else if (step === PATH_STEP.curve) {
      const [c1, c2, p] = [next(), next(), next()];
      segments.push({ op: "C", c1, c2, p });
      current = p;
    } else if (step === PATH_STEP.quadratic) {
      const [c, p] = [next(), next()];
      // Writes the quadratic curve as a cubic one, with control points two thirds of the way to
      // the old one. From (0, 0) over (3, 3) to (6, 0) they are (2, 2) and (4, 2).
      segments.push({ op: "C", c1: pointBetween(current, c, 2 / 3), c2: pointBetween(p, c, 2 / 3), p });
      current = p;
    } else {
      current = next();
      segments.push({ op: step === PATH_STEP.move ? "M" : "L", p: current });
    }
  }
  return segments;
}

/**
 * Edges that only touch don't overlap. With an inset of 0.05 and an area from 100 on, a box that
 * ends at 100.04 is still outside.
 */
function overlaps(box: Rect, area: Rect, inset: number): boolean {
  return box.x1 < area.x2 - inset && box.x2 > area.x1 + inset && box.y1 < area.y2 - inset && box.y2 > area.y1 + inset;
}

/**
 * With the slack of 1.5, a box from 99 to 201 lies within an area from 100 to 200.
 */
function isWithin(box: Rect, area: Rect): boolean {
  return rectContainsRect(inflateRect(area, SLACK), box);
}
