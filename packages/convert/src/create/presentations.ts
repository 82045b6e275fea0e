import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { BLACK_RGB, CreatedPage } from "./faces/createdPage";
import { buildFaceSet, type CreatedFileOptions, type FaceSet } from "./faces/faceSet";
import { DocumentPictures, newDocument } from "./source-files/newDocument";
import {
  attributeNamed,
  childrenNamed,
  elementsNamed,
  firstNamed,
  packageRelations,
  parseSourceXml,
  relationId,
} from "./source-files/packageXml";
import {
  CreateError,
  GROUP_DEPTH,
  type NoteLeftOut,
  noteNothing,
  SLIDE_LIMITS,
  TABLE_LIMITS,
} from "./source-files/sourceFileLimits";
import { ZipPackage } from "./source-files/zipPackage";
import type { WordRun } from "./word-reading/model";
import { officeChild, officeNumber } from "./word-reading/officeValues";
import { officePlainText } from "./word-reading/paragraphRuns";
import { breakLines, drawLine, splitWords, type Word } from "./wordLayout/wordLines";

const EMU_PER_POINT = 12_700;
const USUAL_SIZE = { cx: 9_144_000, cy: 6_858_000 };
const USUAL_TEXT = 18;
const TABLE_TEXT = 10;

/** Draws each slide of a presentation as a page: its pictures, texts and tables. */
export async function pdfFromPptx(bytes: Uint8Array, options: CreatedFileOptions = {}): Promise<Uint8Array> {
  const source = ZipPackage.open(bytes);
  const main = source?.read("ppt/presentation.xml");
  if (!source || !main) throw new CreateError("The file is not a PowerPoint presentation (no ppt/presentation.xml).");
  const presentation = parseSourceXml(main);
  const size = firstNamed(presentation, "sldSz");
  const side = (name: "cx" | "cy") => {
    return clamp((officeNumber(size, name) ?? USUAL_SIZE[name]) / EMU_PER_POINT, 72, 14_400);
  };
  const [width, height] = [side("cx"), side("cy")];
  const { leftOut = noteNothing } = options;
  const slides = readSlides(source, presentation, leftOut);

  const document = await newDocument();
  const faces = await buildFaceSet(document, textsOf(slides), options);
  const pictures = new DocumentPictures(document, leftOut);
  const files = new Map<string, Uint8Array | null>();
  const fileAt = (path: string) => {
    if (!files.has(path)) files.set(path, source.read(path));
    return files.get(path) ?? null;
  };
  for (const { root, relations, behind } of slides) {
    const page = new CreatedPage(document, width, height);
    const pictureOf = (id: string) => fileAt(relations.get(id) ?? "");
    const tree = firstNamed(root, "spTree");
    const drawing = new SlideDrawing({ page, height, faces, pictures, pictureOf, behind, leftOut });
    if (tree) await drawing.shapes(tree, IDENTITY, 0);
    page.finish();
  }
  if (slides.length === 0) new CreatedPage(document, width, height).finish();
  faces.finish();
  return savePdfAsIs(document);
}

interface SlidePart {
  readonly root: XmlElement;
  readonly relations: ReadonlyMap<string, string>;
}

interface Slide extends SlidePart {
  /** Its layout and the layout's master: they say where texts stand whose slide doesn't. */
  readonly behind: readonly SlidePart[];
}

function readSlides(source: ZipPackage, presentation: XmlElement, leftOut: NoteLeftOut): Slide[] {
  const paths = packageRelations(source, "ppt/_rels/presentation.xml.rels", "ppt");
  const parts = new Map<string, SlidePart | null>();
  const partAt = (path: string) => {
    if (!parts.has(path)) parts.set(path, readPart(source, path));
    return parts.get(path) ?? null;
  };
  const partBehind = (part: SlidePart | null, folder: string) => {
    const path = part && [...part.relations.values()].find((target) => target.includes(`/${folder}/`));
    return path ? partAt(path) : null;
  };
  const entries = [...elementsNamed(presentation, "sldId")];
  return [...new Set(entries.map((entry) => paths.get(relationId(entry)) ?? ""))].flatMap((path, at) => {
    const slide = at < SLIDE_LIMITS.slides ? partAt(path) : null;
    if (!slide) {
      leftOut("slide");
      return [];
    }
    const layout = partBehind(slide, "slideLayouts");
    const behind = [layout, partBehind(layout, "slideMasters")].filter((part) => part !== null);
    return [{ ...slide, behind }];
  });
}

function readPart(source: ZipPackage, path: string): SlidePart | null {
  const bytes = source.read(path);
  if (!bytes) return null;
  const [, folder = "", name = ""] = /^(?:(.*)\/)?([^/]*)$/.exec(path) ?? [];
  return { root: parseSourceXml(bytes), relations: packageRelations(source, `${folder}/_rels/${name}.rels`, folder) };
}

/** The placeholders that titles go into have two names. */
const placeholderType = (element: XmlElement) =>
  attributeNamed(element, "type")?.replace("ctrTitle", "title") ?? "body";

/** Where the parts behind a slide put one of its texts. */
function placeBehind(shape: XmlElement, behind: readonly SlidePart[]): XmlElement | null {
  const wanted = firstNamed(shape, "ph");
  if (!wanted) return null;
  const [type, index] = [placeholderType(wanted), attributeNamed(wanted, "idx")];
  for (const { root } of behind) {
    const places = [...elementsNamed(root, "sp")].flatMap((place) => {
      const [element, xfrm] = [firstNamed(place, "ph"), officeChild(officeChild(place, "spPr"), "xfrm")];
      return element && xfrm ? [{ element, xfrm }] : [];
    });
    const found =
      places.find(({ element }) => index !== null && attributeNamed(element, "idx") === index) ??
      places.find(({ element }) => placeholderType(element) === type);
    if (found) return found.xfrm;
  }
  return null;
}

function* textsOf(slides: readonly Slide[]): Generator<string> {
  for (const { root } of slides) for (const text of elementsNamed(root, "t")) yield officePlainText(text);
}

function isOn(element: XmlElement | null | undefined, name: string): boolean {
  return element ? ["1", "true"].includes(attributeNamed(element, name) ?? "") : false;
}

/** Takes places of a group to the slide, in the units of slides. */
interface Transform {
  readonly sx: number;
  readonly tx: number;
  readonly sy: number;
  readonly ty: number;
}

const IDENTITY: Transform = { sx: 1, tx: 0, sy: 1, ty: 0 };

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
  return { x: x ?? 0, y: y ?? 0, cx: cx ?? 0, cy: cy ?? 0 };
}

/** What the members of a group are drawn with. */
export function groupXform(xfrm: XmlElement | null, outer: Transform): Transform {
  if (!xfrm) return outer;
  const [own, child] = [frameOf(xfrm), frameOf(xfrm, "chOff", "chExt")];
  const axis = (place: number, size: number, from: number, extent: number, isFlipped: boolean) => {
    const scale = extent === 0 ? 1 : size / extent;
    const offset = place - from * scale;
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
  readonly height: number;
  readonly faces: FaceSet;
  readonly pictures: DocumentPictures;
  /** The file of a picture by the id of its relationship. */
  readonly pictureOf: (id: string) => Uint8Array | null;
  readonly behind: readonly SlidePart[];
  readonly leftOut: NoteLeftOut;
}

class SlideDrawing {
  #visited = 0;

  constructor(private readonly slide: SlideContext) {}

  async shapes(parent: XmlElement, transform: Transform, depth: number): Promise<void> {
    for (const shape of parent.children) {
      if (typeof shape === "string") continue;
      const kind = shape.name.slice(shape.name.indexOf(":") + 1);
      if (++this.#visited > SLIDE_LIMITS.shapes || (kind === "grpSp" && depth === GROUP_DEPTH)) {
        this.slide.leftOut("shape");
      } else if (kind === "grpSp") {
        const xfrm = officeChild(officeChild(shape, "grpSpPr"), "xfrm");
        await this.shapes(shape, groupXform(xfrm, transform), depth + 1);
      } else if (kind === "pic") await this.#picture(shape, transform);
      else if (kind === "sp") this.#text(shape, transform);
      else if (kind === "graphicFrame") this.#table(shape, transform);
      else if (kind === "AlternateContent") this.slide.leftOut("embedded object");
    }
  }

  /** In points on the page. */
  #mapBox({ x, y, cx, cy }: Frame, { sx, tx, sy, ty }: Transform): Rect {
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
    const [x, across] = flipsH ? [x2, -width] : [x1, width];
    const [y, up] = flipsV ? [y2, -height] : [y1, height];
    this.slide.page.picture(image, x, y, across, up);
  }

  #text(shape: XmlElement, transform: Transform): void {
    const body = officeChild(shape, "txBody");
    const box = body && this.#boxOf(shape, transform);
    if (box) this.#textBody(body, box.x1 + 7, box.y2 - 4, box.x2 - box.x1 - 14, USUAL_TEXT);
  }

  #textBody(body: XmlElement, x: number, top: number, width: number, usualSize: number): void {
    let y = top;
    for (const { words, height } of this.#linesOf(body, width, usualSize)) {
      y -= height;
      drawLine(this.slide.page, words, x, y + 0.2 * height);
    }
  }

  #linesOf(body: XmlElement, width: number, usualSize: number): { words: readonly Word[]; height: number }[] {
    return childrenNamed(body, "p").flatMap((paragraph) => {
      const words = splitWords(slideRuns(paragraph), this.slide.faces);
      return breakLines(words, Math.max(10, width)).map((line) => {
        const size = line.reduce((most, { run }) => Math.max(most, run.size), usualSize);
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
    const lefts = [left];
    for (const width of widths) lefts.push(lefts.at(-1)! + width);
    const scale = Math.abs(transform.sy) || 1;
    let y = top;
    const rows = childrenNamed(table, "tr");
    if (rows.length > TABLE_LIMITS.rows) this.slide.leftOut("row", rows.length - TABLE_LIMITS.rows);
    for (const row of rows.slice(0, TABLE_LIMITS.rows)) {
      const cells = childrenNamed(row, "tc")
        .slice(0, widths.length)
        .flatMap((cell, col) => {
          if (isOn(cell, "hMerge")) return [];
          const end = clamp(col + Math.trunc(officeNumber(cell, "gridSpan") ?? 1), col + 1, widths.length);
          const body = isOn(cell, "vMerge") ? null : officeChild(cell, "txBody");
          return [{ body, x: lefts[col]!, cx: lefts[end]! - lefts[col]! }];
        });
      let cy = Math.max(0, officeNumber(row, "h") ?? 0);
      for (const { body, x, cx } of cells) {
        if (!body) continue;
        const { x1, x2 } = this.#mapBox({ x, y, cx, cy }, transform);
        const lines = this.#linesOf(body, x2 - x1 - 14.4, TABLE_TEXT);
        const points = lines.reduce((sum, { height }) => sum + height, 7.2);
        cy = Math.max(cy, (points * EMU_PER_POINT) / scale);
      }
      for (const { body, x, cx } of cells) {
        const box = this.#mapBox({ x, y, cx, cy }, transform);
        this.slide.page.outline(box, { width: 0.75, colour: BLACK_RGB });
        if (body) this.#textBody(body, box.x1 + 7.2, box.y2 - 3.6, box.x2 - box.x1 - 14.4, TABLE_TEXT);
      }
      y += cy;
    }
  }
}

function slideRuns(paragraph: XmlElement): WordRun[] {
  const runs: WordRun[] = [];
  for (const element of paragraph.children) {
    if (typeof element === "string") continue;
    const kind = element.name.slice(element.name.indexOf(":") + 1);
    if (kind !== "br" && kind !== "r" && kind !== "fld") continue;
    const rPr = officeChild(element, "rPr");
    const size = clamp((officeNumber(rPr, "sz") ?? USUAL_TEXT * 100) / 100, 1, 400);
    const text = kind === "br" ? "\n" : childrenNamed(element, "t").map(officePlainText).join("");
    runs.push({ text, size, bold: isOn(rPr, "b"), italic: isOn(rPr, "i") });
  }
  return runs;
}
