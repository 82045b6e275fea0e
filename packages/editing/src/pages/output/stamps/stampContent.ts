import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import type { PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { STAMP_TEXT_TAG } from "@quorvel/viewer/document/textRun";
import type { LineFont } from "../lineFont";
import { contentNumbers, turn } from "../pageDrawing";
import type { StampPicture } from "./stampPicture";
import {
  clamped,
  type NormalLook,
  STAMP_POSITIONS,
  type StampMargins,
  type StampPosition,
  type StampSpec,
  type WatermarkSpec,
} from "./stampSpec";
import { batesNumber, expandMacros, type MacroContext } from "./stampTexts";

/** What all stamps of one run are drawn with. */
export interface StampTools {
  readonly look: NormalLook;
  readonly font: LineFont;
  readonly picture: StampPicture | null;
}

/** What the page calls the things that its stamp is drawn with. */
export interface StampNames {
  readonly font: string;
  readonly state: string;
  readonly picture: string;
  readonly form: (ref: PDFRef) => string;
}

const MAX_LINE_CHARACTERS = 2000;

/** The parts of the font's size by which lines lie apart and letters reach up and down. */
const LINE_STEP = 1.2;
const TOP_ROOM = 0.8;
const BOTTOM_ROOM = 0.25;
/** How much of a small sheet a watermark's text may take. */
const MOST_OF_SHEET = 0.95;

/** The drawing on one page, `index` being its place among the chosen ones; empty when there is nothing to draw. */
export function pageStampDrawing(
  spec: StampSpec,
  tools: StampTools,
  names: StampNames,
  page: ReaderSpace,
  context: MacroContext,
  index: number,
): string {
  const layout = new TextLayout(tools, names, page);
  switch (spec.kind) {
    case "Header":
      return STAMP_POSITIONS.map((position) => {
        const text = spec.texts[position] ?? "";
        return text.trim() ? layout.at(position, expandMacros(text, context), spec.margins) : "";
      })
        .filter((drawn) => drawn !== "")
        .join("\n");
    case "Bates":
      return layout.at(spec.position, batesNumber(spec, index), spec.margins);
    case "Watermark": {
      const text = expandMacros(spec.text ?? "", context);
      const drawn = tools.picture ? pictureOperators(spec, tools.picture, names, page) : layout.centred(text);
      const way = turn(clamped(spec.rotation, -360, 360, 0));
      const scale = tools.picture ? 1 : layout.fitting(text, way);
      const centre = contentNumbers([page.width / 2, page.height / 2]);
      const turned = way.map((value) => value * scale);
      return drawn && `${contentNumbers(turned, 6)} ${centre} cm\n${drawn}`;
    }
  }
}

/** The whole stream: readers that read a page aloud pass over what is marked like this. */
export function stampStream(
  { kind }: StampSpec,
  names: StampNames,
  { toPage }: ReaderSpace,
  drawing: string,
  typed: string,
): string {
  const type = kind === "Watermark" ? "Watermark" : "Header";
  const start = `/Artifact <</Type /Pagination /Subtype /${type}${typed}>> BDC q ${contentNumbers(toPage, 6)} cm /${names.state} gs`;
  return `${start}\n/${STAMP_TEXT_TAG} BMC ${drawing}\nEMC Q EMC`;
}

function pictureOperators(
  { imageScale }: WatermarkSpec,
  { place }: StampPicture,
  names: StampNames,
  page: ReaderSpace,
): string {
  const width = page.width * clamped(imageScale, 0.05, 1, 0.5);
  return `q ${contentNumbers(place.map((value) => value * width))} cm /${names.picture} Do Q`;
}

class TextLayout {
  constructor(
    private readonly tools: StampTools,
    private readonly names: StampNames,
    private readonly page: ReaderSpace,
  ) {}

  at(position: StampPosition, text: string, margins: StampMargins): string {
    const { size } = this.tools.look;
    const lines = this.#lines(text);
    const step = LINE_STEP * size;
    return this.#draw(lines, (width, index) => {
      const y = position.startsWith("top")
        ? this.page.height - margins.top - TOP_ROOM * size - index * step
        : margins.bottom + BOTTOM_ROOM * size + (lines.length - 1 - index) * step;
      if (position.endsWith("left")) return [margins.left, y];
      const free = this.page.width - width;
      return [position.endsWith("right") ? free - margins.right : free / 2, y];
    });
  }

  /** About the origin. */
  centred(text: string): string {
    const { size } = this.tools.look;
    const lines = this.#lines(text);
    const first = (LINE_STEP / 2) * size * (lines.length - 1) - 0.35 * size;
    return this.#draw(lines, (width, index) => [-width / 2, first - LINE_STEP * size * index]);
  }

  /** By how much a centred text is drawn smaller, so that small sheets of a set don't cut it off. */
  fitting(text: string, [cos, sin]: readonly number[]): number {
    const { size } = this.tools.look;
    const lines = this.#lines(text);
    const width = Math.max(...lines.map((line) => this.tools.font.width(line, size)));
    const height = LINE_STEP * size * lines.length;
    const [across, up] = [Math.abs(cos), Math.abs(sin)];
    const { page } = this;
    const room = Math.min(page.width / (width * across + height * up), page.height / (width * up + height * across));
    return Math.min(1, MOST_OF_SHEET * room);
  }

  #lines(text: string): string[] {
    return text
      .split(/\r?\n/)
      .map((line) => this.tools.font.drawable([...line].slice(0, MAX_LINE_CHARACTERS).join("")));
  }

  #draw(lines: readonly string[], place: (width: number, index: number) => readonly [x: number, y: number]): string {
    const { look, font } = this.tools;
    const { font: fontName, form } = this.names;
    const drawn = lines.map((text, index) => {
      const [x, y] = place(font.width(text, look.size), index);
      return text && font.shown({ text, fontName, form, size: look.size, colour: look.colour, x, y });
    });
    return drawn.filter((line) => line !== "").join("\n");
  }
}
