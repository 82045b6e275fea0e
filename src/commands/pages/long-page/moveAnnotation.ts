/*
 * Moves a PDF annotation by a matrix, rewriting its box, its point lists and, if its page was
 * shown turned, its appearance. Coordinates are changed in the annotation's own dictionary, and
 * lists that hold anything but numbers stay as they were. A box remains an upright rectangle, so a
 * turn can't be expressed in it; that is why the appearance streams get a turned matrix of their
 * own.
 */
import { dictEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { composeMatrices, isMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { transformRect } from "@quorvel/core/geometry/rect";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { turn } from "@quorvel/editing/pages/output/pageDrawing";
import type { PageInfo } from "@quorvel/editing/pages/sequence/pageGeometry";
import {
  PDFArray,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRawStream,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";

/** Lists of points, and lists of such lists. */
const POINT_KEYS = ["QuadPoints", "Vertices", "L", "CL"];
/**
 * These hold one list of coordinates for each stroke or step.
 */
const NESTED_KEYS = ["InkList", "Path"];

/** Moves an annotation to another place, with what it looks like. The page that it comes from was shown turned. */
export function moveAnnotation(annotation: PDFDict, way: Matrix, rotation: PageInfo["rotation"]): void {
  moveCorners(annotation, "Rect", way);
  for (const key of POINT_KEYS) {
    const points = movedPoints(arrayEntry(annotation, key), way);
    if (points) annotation.set(PDFName.of(key), annotation.context.obj(points));
  }
  for (const key of NESTED_KEYS) {
    const lists = arrayEntry(annotation, key);
    if (!lists) continue;
    const moved = lists.asArray().map((stored) => {
      const list = annotation.context.lookup(stored);
      const points = list instanceof PDFArray && movedPoints(list, way);
      // An inner list that can't be read as numbers keeps its stored value, so the others still
      // move and the order stays.
      return points ? annotation.context.obj(points) : stored;
    });
    annotation.set(PDFName.of(key), annotation.context.obj(moved));
  }
  if (rotation !== 0) turnLook(annotation, rotation);
}

/** Moves a box, which stays upright. */
export function moveCorners(holder: PDFDict, key: string, way: Matrix): void {
  const corners = numbersIn(arrayEntry(holder, key));
  // A missing or odd box is left alone.
  if (corners?.length !== 4) return;
  const [ax, ay, bx, by] = corners;
  // The two corners of a PDF rectangle may come in any order, so they are sorted: 60 40 10 10
  // becomes 10 10 60 40.
  const box = { x1: Math.min(ax, bx), y1: Math.min(ay, by), x2: Math.max(ax, bx), y2: Math.max(ay, by) };
  const { x1, y1, x2, y2 } = transformRect(way, box);
  holder.set(PDFName.of(key), holder.context.obj([x1, y1, x2, y2].map(rounded)));
}

function movedPoints(list: PDFArray | null, way: Matrix): number[] | null {
  const numbers = numbersIn(list);
  if (!numbers) return null;
  const moved: number[] = [];
  // Takes the numbers two by two as x and y; a last one without a partner is dropped.
  for (let at = 0; at + 1 < numbers.length; at += 2) {
    const { x, y } = transformPoint(way, { x: numbers[at], y: numbers[at + 1] });
    moved.push(rounded(x), rounded(y));
  }
  return moved;
}

/** Null for a list that holds anything else. */
function numbersIn(list: PDFArray | null): number[] | null {
  // Each value is looked up, so numbers stored as references count as well. An empty list gives an
  // empty list and not null.
  const values = list?.asArray().map((_, index) => list.lookup(index)) ?? [];
  const numbers = values.flatMap((value) => (value instanceof PDFNumber ? [value.asNumber()] : []));
  return list && numbers.length === values.length ? numbers : null;
}

function rounded(value: number): number {
  return Number(value.toFixed(6));
}

/** Turns the appearances as the page was turned when it was shown, clockwise. Others may share the streams: they keep theirs. */
function turnLook(annotation: PDFDict, rotation: number): void {
  const { context } = annotation;
  const turned = (value: PDFObject | undefined): PDFObject | undefined => {
    const look = context.lookup(value);
    // The turned copy is registered as a new object, and the annotation is pointed to it. The
    // original stream stays for others that use it.
    if (look instanceof PDFRawStream) return context.register(turnedForm(look, -rotation));
    if (look instanceof PDFStream || !(look instanceof PDFDict)) return value;
    const states = context.obj({});
    // Runs for the appearance dictionary itself and again for the states in it, such as the on and
    // off looks of a checkbox. Values that are no stream or dictionary are kept.
    for (const [state, stored] of look.entries()) states.set(state, turned(stored) ?? stored);
    return states;
  };
  const looks = dictEntry(annotation, "AP");
  const turnedLooks = looks && turned(looks);
  if (turnedLooks) annotation.set(PDFName.of("AP"), turnedLooks);

  // The program that draws a filled field anew asks this.
  const widget = dictEntry(annotation, "MK");
  // Other annotations without this entry need no angle, but a form field gets one even if it had
  // none.
  if (!widget && annotation.get(PDFName.of("Subtype")) !== PDFName.of("Widget")) return;
  // Cloned because the dictionary may be shared with other fields.
  const characteristics = widget?.clone() ?? context.obj({});
  // Kept within 0 to 359: a field without an angle on a page turned by 90 gives -90, which becomes
  // 270, and one that had 90 gets 0.
  const angle = ((((numberEntry(characteristics, "R") ?? 0) - rotation) % 360) + 360) % 360;
  characteristics.set(PDFName.of("R"), context.obj(angle));
  annotation.set(PDFName.of("MK"), characteristics);
}

function turnedForm(form: PDFRawStream, degrees: number): PDFRawStream {
  const own = numbersIn(arrayEntry(form.dict, "Matrix"));
  // A form without a usable matrix counts as unturned, so the turn is put on the identity.
  const matrix = composeMatrices(isMatrix(own) ? own : [1, 0, 0, 1, 0, 0], [...turn(degrees), 0, 0]);
  const dict = form.dict.clone();
  dict.set(PDFName.of("Matrix"), dict.context.obj(matrix.map(rounded)));
  // Only the dictionary differs from the original; the contents are taken over as they are stored,
  // without decoding.
  return PDFRawStream.of(dict, form.getContents());
}
