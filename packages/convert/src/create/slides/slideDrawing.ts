/*
 * Walks the shape tree of a slide and draws its pictures, texts and tables on a page. Groups hand
 * down a transform that takes their members' places to the slide, and `#mapBox` turns the result
 * into points with the y axis pointing up. Texts and tables are laid out first, at ever smaller
 * sizes until they fit above the lower edge of the page, and only the chosen layout is drawn. What
 * can't be drawn for want of a place, a file or a known form is mostly reported through `leftOut`.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { childElements, localName, type XmlElement } from "@quorvel/core/guardedXml";
import { BLACK_RGB, type CreatedPage } from "../faces/createdPage";
import type { FaceSet } from "../faces/faceSet";
import type { DocumentPictures } from "../source-files/newDocument";
import { attributeNamed, childrenNamed, firstNamed } from "../source-files/packageXml";
import { GROUP_DEPTH, type NoteLeftOut, SLIDE_LIMITS, TABLE_LIMITS } from "../source-files/sourceFileLimits";
import type { WordRun } from "../word-reading/model";
import { officeChild, officeNumber } from "../word-reading/officeValues";
import { officePlainText } from "../word-reading/paragraphRuns";
import { breakLines, brokenWord, drawLine, splitWords, type Word } from "../wordLayout/wordLines";
import { placeBehind, type SlidePart } from "./readSlides";

/** The units in which slides tell lengths. */
export const EMU_PER_POINT = 12_700;
const USUAL_TEXT = 18;
const TABLE_TEXT = 10;
/** Slides tell shares in thousandths of a percent. */
const WHOLE_SCALE = 100_000;

function isOn(element: XmlElement | null | undefined, name: string): boolean {
  // A missing element or attribute counts as off.
  return element ? ["1", "true"].includes(attributeNamed(element, name) ?? "") : false;
}

/** Takes places of a group to the slide, in the units of slides. */
interface Transform {
  readonly sx: number;
  readonly tx: number;
  readonly sy: number;
  readonly ty: number;
}

export const IDENTITY: Transform = { sx: 1, tx: 0, sy: 1, ty: 0 };

interface Frame {
  readonly x: number;
  readonly y: number;
  readonly cx: number;
  readonly cy: number;
}

function frameOf(xfrm: XmlElement, place = "off", size = "ext"): Frame {
  const [off, ext] = [officeChild(xfrm, place), officeChild(xfrm, size)];
  const [x, y, cx, cy] = [
    officeNumber(off, "x"),
    officeNumber(off, "y"),
    officeNumber(ext, "cx"),
    officeNumber(ext, "cy"),
  ];
  // Missing numbers become 0, so a frame without a size is a point and not an error.
  return { x: x ?? 0, y: y ?? 0, cx: cx ?? 0, cy: cy ?? 0 };
}

/** What the members of a group are drawn with. */
export function groupXform(xfrm: XmlElement | null, outer: Transform): Transform {
  if (!xfrm) return outer;
  const [own, child] = [frameOf(xfrm), frameOf(xfrm, "chOff", "chExt")];
  const axis = (place: number, size: number, from: number, extent: number, isFlipped: boolean) => {
    // A group without extent on an axis would divide by zero, so its members keep their size
    // there.
    const scale = extent === 0 ? 1 : size / extent;
    const offset = place - from * scale;
    // Mirrors about the middle of the group. With scale 2, offset 100, place 100 and size 400 this
    // gives -2 and 500: member place 0 goes to 500 and 200 goes to 100, which are the two edges
    // swapped.
    return isFlipped ? [-scale, 2 * place + size - offset] : [scale, offset];
  };
  const [sx, tx] = axis(own.x, own.cx, child.x, child.cx, isOn(xfrm, "flipH"));
  const [sy, ty] = axis(own.y, own.cy, child.y, child.cy, isOn(xfrm, "flipV"));
  return {
    sx: outer.sx * sx!,
    tx: outer.sx * tx! + outer.tx,
    sy: outer.sy * sy!,
    ty: outer.sy * ty! + outer.ty,
  };
}

interface MappedBox extends Rect {
  readonly flipsH: boolean;
  readonly flipsV: boolean;
}

interface SlideContext {
  readonly page: CreatedPage;
  readonly width: number;
  readonly height: number;
  readonly faces: FaceSet;
  readonly pictures: DocumentPictures;
  /** The file of a picture by the id of its relationship. */
  readonly pictureOf: (id: string) => Uint8Array | null;
  readonly behind: readonly SlidePart[];
  readonly leftOut: NoteLeftOut;
}

/** Draws the pictures, texts and tables of one slide on a page. */
export class SlideDrawing {
  /**
   * Counts across all nested calls of `shapes`, so the limit holds for the whole slide and not for
   * each group.
   */
  #visited = 0;

  constructor(private readonly slide: SlideContext) {}

  async shapes(parent: XmlElement, transform: Transform, depth: number): Promise<void> {
    // One after the other, with pictures awaited, because the order of the shapes is the order in
    // which they cover each other. Each child element counts towards the limit, even a kind that
    // no branch draws.
    for (const shape of childElements(parent)) {
      const kind = localName(shape.name);
      if (++this.#visited > SLIDE_LIMITS.shapes || (kind === "grpsp" && depth === GROUP_DEPTH)) {
        this.slide.leftOut("shape");
      } else if (kind === "grpsp") {
        const xfrm = officeChild(officeChild(shape, "grpSpPr"), "xfrm");
        await this.shapes(shape, groupXform(xfrm, transform), depth + 1);
      } else if (kind === "pic") await this.#picture(shape, transform);
      else if (kind === "sp") this.#text(shape, transform);
      else if (kind === "graphicframe") this.#table(shape, transform);
      else if (kind === "alternatecontent") {
        // What programs show that don't know the newer kind of shape: texts, and pictures of all else.
        const plain = officeChild(shape, "Fallback");
        if (plain?.children.length) await this.shapes(plain, transform, depth);
        else this.slide.leftOut("embedded object");
      }
    }
  }

  /** In points on the page. */
  #mapBox({ x, y, cx, cy }: Frame, { sx, tx, sy, ty }: Transform): Rect {
    // A mirrored group has a negative scale, which swaps the edges; sorting restores x1 <= x2, and
    // the same for top and bottom. Slides measure down from the top, pages up from the bottom: on
    // a page 540 points high, a box from 0 to 1,270,000 units down ends up between y 440 and y
    // 540.
    const [x1, x2] = [sx * x + tx, sx * (x + cx) + tx].sort((a, b) => a - b);
    const [top, bottom] = [sy * y + ty, sy * (y + cy) + ty].sort((a, b) => a - b);
    return {
      x1: x1! / EMU_PER_POINT,
      x2: x2! / EMU_PER_POINT,
      y1: this.slide.height - bottom! / EMU_PER_POINT,
      y2: this.slide.height - top! / EMU_PER_POINT,
    };
  }

  #boxOf(shape: XmlElement, transform: Transform): MappedBox | null {
    // The shape's own place wins; a placeholder without one takes that of its layout or master.
    const xfrm = officeChild(officeChild(shape, "spPr"), "xfrm") ?? placeBehind(shape, this.slide.behind);
    if (!xfrm) return null;
    return {
      ...this.#mapBox(frameOf(xfrm), transform),
      flipsH: transform.sx < 0 !== isOn(xfrm, "flipH"),
      flipsV: transform.sy < 0 !== isOn(xfrm, "flipV"),
    };
  }

  async #picture(shape: XmlElement, transform: Transform): Promise<void> {
    const box = this.#boxOf(shape, transform);
    const blip = firstNamed(shape, "blip");
    const bytes = blip && this.slide.pictureOf(attributeNamed(blip, "embed") ?? "");
    if (!bytes || !box) {
      this.slide.leftOut("picture");
      return;
    }
    const image = await this.slide.pictures.embed(bytes);
    if (!image) return;
    const { x1, y1, x2, y2, flipsH, flipsV } = box;
    const [width, height] = [x2 - x1, y2 - y1];
    // Starts at the opposite edge with a negative size, which mirrors the picture within the same
    // box: one from 100 to 300 is drawn from 300 with width -200.
    const [x, across] = flipsH ? [x2, -width] : [x1, width];
    const [y, up] = flipsV ? [y2, -height] : [y1, height];
    this.slide.page.picture(image, x, y, across, up);
  }

  #text(shape: XmlElement, transform: Transform): void {
    const body = officeChild(shape, "txBody");
    if (!body) return;
    const box = this.#boxOf(shape, transform);
    if (!box) {
      // An empty text body without a place is no loss, so only one with text is reported.
      if (firstNamed(body, "t")) this.slide.leftOut("shape");
      return;
    }
    // Insets of 7 points at the sides and 4 at the top. As y counts from the bottom of the page,
    // `top` is also the height that is left for the text, and it serves as the room below.
    const [x, top, width] = [box.x1 + 7, box.y2 - 4, box.x2 - box.x1 - 14];
    const linesAt = (shrink: number) => this.#linesOf(body, { x, width, usualSize: USUAL_TEXT, shrink });
    this.#drawLines(laidToFit(top, linesAt, heightOf), x, top);
  }

  #drawLines(lines: readonly SlideLine[], x: number, top: number): void {
    let y = top;
    for (const { words, height } of lines) {
      y -= height;
      // `y` is the bottom of the line, and the baseline lies a fifth of the height above it: a 10
      // point line is 12 high, with its baseline 2.4 from the bottom.
      drawLine(this.slide.page, words, x, y + 0.2 * height);
    }
  }

  /**
   * Lines are filled to `width`, but a single word is broken only at the larger `room`. In a shape
   * 50 points wide that starts at 600 on a slide of 720, a word may be up to 120 wide before it is
   * broken.
   */
  #linesOf(body: XmlElement, { x, width, usualSize, shrink }: TextRoom): SlideLine[] {
    // Words may stand out of their shape, but not of the slide.
    const room = Math.max(10, width, this.slide.width - x);
    const fit = officeNumber(officeChild(officeChild(body, "bodyPr"), "normAutofit"), "fontScale") ?? WHOLE_SCALE;
    const sizeOf = (element: XmlElement | null, usual: number) => {
      const own = officeNumber(element, "sz");
      // `sz` is in hundredths of a point: 2400 is 24 points, which a `fontScale` of 62,500 and a
      // shrink of 0.7 bring to 10.5.
      return clamp(shrink * (own === null ? usual : (own / 100) * clamp(fit / WHOLE_SCALE, 0, 1)), 1, 400);
    };
    return childrenNamed(body, "p").flatMap((paragraph) => {
      const runs = slideRuns(paragraph, (rPr) => sizeOf(rPr, USUAL_TEXT));
      const words = splitWords(runs, this.slide.faces).flatMap((word) => brokenWord(word, room));
      const emptySize = sizeOf(officeChild(paragraph, "endParaRPr"), usualSize);
      return breakLines(words, Math.max(10, width)).map((line) => {
        // An empty line has no runs to measure, and the maximum of nothing is -Infinity; the size
        // of the paragraph's end keeps blank paragraphs as spacing.
        const size = line.length === 0 ? emptySize : Math.max(...line.map(({ run }) => run.size));
        return { words: line, height: 1.2 * size };
      });
    });
  }

  #table(frame: XmlElement, transform: Transform): void {
    const [table, xfrm] = [firstNamed(frame, "tbl"), officeChild(frame, "xfrm")];
    if (!table || !xfrm) {
      this.slide.leftOut("embedded object");
      return;
    }
    const grid = officeChild(table, "tblGrid");
    const widths = (grid ? childrenNamed(grid, "gridCol") : [])
      .slice(0, TABLE_LIMITS.cols)
      .map((column) => Math.max(0, officeNumber(column, "w") ?? 0));
    if (widths.length === 0) return;
    const { x: left, y: top } = frameOf(xfrm);
    // Left edges of the columns and, last, the right edge of the table: widths 100 and 200 from 50
    // give 50, 150, 350.
    const lefts = [left];
    for (const width of widths) lefts.push(lefts.at(-1)! + width);
    const rows = childrenNamed(table, "tr");
    if (rows.length > TABLE_LIMITS.rows) this.slide.leftOut("row", rows.length - TABLE_LIMITS.rows);
    const cells = rows.slice(0, TABLE_LIMITS.rows).map((row) => slideCells(row, lefts));
    // Row heights are kept in the units of the table's group. A group squeezed to nothing has
    // scale 0, which would divide by zero below.
    const scale = Math.abs(transform.sy) || 1;
    const rowsAt = (shrink: number) =>
      cells.map((row, at) => {
        const laid = row.map(({ body, ...frame }) => {
          const { x1, x2 } = this.#mapBox({ ...frame, y: top, cy: 0 }, transform);
          const room = { x: x1 + 7.2, width: x2 - x1 - 14.4, usualSize: TABLE_TEXT, shrink };
          return { frame, lines: body ? this.#linesOf(body, room) : [] };
        });
        const tallest = laid.reduce(
          (most, { lines }) => Math.max(most, lines.length > 0 ? heightOf(lines) + 7.2 : 0),
          0,
        );
        // A row is at least as high as it asks for and grows with its tallest text. Text is
        // measured in points, so it is divided by the scale that `#mapBox` applies later: 30
        // points at scale 0.5 become 762,000 units, which map back to 30.
        return { laid, cy: Math.max(0, officeNumber(rows[at], "h") ?? 0, (tallest * EMU_PER_POINT) / scale) };
      });
    // A box without size at the table's top, whose y1 is the distance down to the lower edge of
    // the page.
    const room = this.#mapBox({ x: left, y: top, cx: 0, cy: 0 }, transform).y1;
    const heightOfRows = (laidRows: ReturnType<typeof rowsAt>) =>
      (laidRows.reduce((sum, { cy }) => sum + cy, 0) * scale) / EMU_PER_POINT;
    let y = top;
    for (const { laid, cy } of laidToFit(room, rowsAt, heightOfRows)) {
      for (const { frame: place, lines } of laid) {
        const box = this.#mapBox({ ...place, y, cy }, transform);
        this.slide.page.outline(box, { width: 0.75, colour: BLACK_RGB });
        this.#drawLines(lines, box.x1 + 7.2, box.y2 - 3.6);
      }
      // Moves on by the laid out height, so a row that grew pushes down those below it.
      y += cy;
    }
  }
}

interface SlideLine {
  readonly words: readonly Word[];
  readonly height: number;
}

/** Where a text stands, and how large it is where it doesn't tell. */
interface TextRoom {
  readonly x: number;
  readonly width: number;
  readonly usualSize: number;
  /** What all sizes are multiplied by. */
  readonly shrink: number;
}

const heightOf = (lines: readonly SlideLine[]) => lines.reduce((sum, { height }) => sum + height, 0);

const SHRINKS = [1, 0.85, 0.7, 0.55, 0.4] as const;

/** Many texts leave their size to the design of the slides, which isn't read: none shall leave the slide for it. */
function laidToFit<Laid>(room: number, layAt: (shrink: number) => Laid, heightOf: (laid: Laid) => number): Laid {
  const tooHigh: Laid[] = [];
  for (const shrink of SHRINKS) {
    const laid = layAt(shrink);
    if (heightOf(laid) <= room) return laid;
    tooHigh.push(laid);
  }
  // What is too long at any size shows the most of itself when it is as low as it gets.
  const least = heightOf(tooHigh.at(-1)!);
  // Prefers the largest size that is no higher than the smallest one. If the heights are 700, 650,
  // 600, 600 and 600 in a room of 500, the layout at 0.7 is taken, since shrinking further gains
  // nothing. The last layout meets the condition itself, so one is found.
  return tooHigh.find((laid) => heightOf(laid) <= least)!;
}

/** The cells that are drawn, each as wide as its columns; without a text where they go on from the row above. */
function slideCells(row: XmlElement, lefts: readonly number[]) {
  const columns = lefts.length - 1;
  return childrenNamed(row, "tc")
    .slice(0, columns)
    .flatMap((cell, col) => {
      // Covered by the cell to its left. It is dropped only after `col` has counted it, so the
      // cells after it keep their columns.
      if (isOn(cell, "hMerge")) return [];
      // A span covers at least its own column and ends at the edge of the grid: in three columns,
      // a cell at 1 with a span of 5 ends at 3.
      const end = clamp(col + Math.trunc(officeNumber(cell, "gridSpan") ?? 1), col + 1, columns);
      const body = isOn(cell, "vMerge") ? null : officeChild(cell, "txBody");
      return [{ body, x: lefts[col]!, cx: lefts[end]! - lefts[col]! }];
    });
}

function slideRuns(paragraph: XmlElement, sizeOf: (rPr: XmlElement | null) => number): WordRun[] {
  const runs: WordRun[] = [];
  for (const element of childElements(paragraph)) {
    const kind = localName(element.name);
    if (kind !== "br" && kind !== "r" && kind !== "fld") continue;
    const rPr = officeChild(element, "rPr");
    // A line break becomes a run of its own, in its place among the others, and a field shows the
    // text stored in it.
    const text = kind === "br" ? "\n" : childrenNamed(element, "t").map(officePlainText).join("");
    runs.push({ text, size: sizeOf(rPr), bold: isOn(rPr, "b"), italic: isOn(rPr, "i") });
  }
  return runs;
}
