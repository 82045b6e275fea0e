import { BLACK, colourFromPdf, toHexColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { COLOURED_SUBTYPES } from "@quorvel/pdf/files/page-extract/markupCollection";
import { decodeStream } from "@quorvel/pdf/library/boundedDecoding";
import { type PDFDict, PDFName, type PDFObject, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { isNameValue, type WorkBudget } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dictEntry, nameEntry, numberEntry } from "../page-measures/readEntries";
import { numberListText } from "./entryValues";
import type { Attributes } from "./foreignTypes";
import { lookOf } from "./keptAppearance";
import type { MarkupSubtype } from "./markupSubtypes";

const MAX_BYTES = 1_000_000;
/** The first lines and areas stand early. A few bytes can ask for another form, which may ask for itself again. */
const BYTES_LOOKED_AT = 100_000;
const COST_OF_FORM = 10_000;

/** The colours in force at a place of a content stream. */
interface Pen {
  readonly line: Colour;
  readonly area: Colour;
  readonly width: number;
  readonly dashes: readonly number[];
  /** Page units for each unit of the stream. */
  readonly scale: number;
  readonly opacity: number;
  readonly isMultiplied: boolean;
}

/** The pens with which the first line and the first area were drawn. */
interface DrawnPens {
  line?: Pen;
  area?: Pen;
  /** The area is the line itself, drawn as the shape between two outlines. */
  isAreaOutline?: boolean;
}

const FIRST_PEN: Pen = { line: BLACK, area: BLACK, width: 1, dashes: [], scale: 1, opacity: 1, isMultiplied: false };
const LINE_OPERATORS = new Set(["S", "s", "B", "B*", "b", "b*"]);
const AREA_OPERATORS = new Set(["f", "F", "f*", "B", "B*", "b", "b*"]);
const CLOSED_SHAPES: ReadonlySet<MarkupSubtype> = new Set(["Square", "Circle", "Polygon"]);

/**
 * The colours of an annotation that tells none but has a picture, as its picture shows them. Without them the markup would
 * vanish as soon as it is moved, since it is drawn anew then.
 */
export function drawnAttributes(annotation: PDFDict, subtype: MarkupSubtype): Attributes {
  const look = COLOURED_SUBTYPES.has(subtype) ? lookOf(annotation) : null;
  if (!look) return [];
  const pens: DrawnPens = {};
  try {
    readPens(look, FIRST_PEN, pens, { left: BYTES_LOOKED_AT, lossy: false });
  } catch {
    // The decoders throw at the first error. What was read until then holds.
  }
  const { line, area, isAreaOutline = false } = pens;
  const isFilled = CLOSED_SHAPES.has(subtype) && area !== undefined && !isAreaOutline && !area.isMultiplied;
  const outline = line?.line ?? (isFilled ? undefined : area?.area);
  // An area that was faint must not hide the drawing under it.
  const opacity = Math.min(line?.opacity ?? 1, (isFilled || !line ? area?.opacity : null) ?? 1);
  const pen = ["BS", "Border"].some((key) => annotation.has(PDFName.of(key))) ? undefined : line;
  const dashes = pen?.dashes.map((length) => length * pen.scale) ?? [];
  return [
    ["color", outline ? toHexColour(outline) : null],
    ["interior-color", isFilled && !annotation.has(PDFName.of("IC")) ? toHexColour(area.area) : null],
    ["width", pen ? roundTo(pen.width * pen.scale, 4) : null],
    ["style", dashes.length > 0 ? "dash" : null],
    ["dashes", numberListText(dashes) || null],
    ["opacity", opacity === 1 || annotation.has(PDFName.of("CA")) ? null : roundTo(opacity, 4)],
  ];
}

function readPens(form: PDFObject | undefined, first: Pen, pens: DrawnPens, work: WorkBudget): void {
  work.left -= COST_OF_FORM;
  if (!(form instanceof PDFRawStream) || work.left <= 0) return;
  const resources = dictEntry(form.dict, "Resources");
  const resource = (kind: string, name: string) => (resources && dictEntry(resources, kind))?.lookup(PDFName.of(name));
  const lexer = new Lexer(decodeStream(form, MAX_BYTES), 0, undefined, work);
  const saved: Pen[] = [];
  let pen = first;
  let numbers: number[] = [];
  let name = "";
  let outlines = 0;
  for (let token = lexer.token(); token && !(pens.line && pens.area); token = lexer.token()) {
    if (token.kind === "int") numbers.push(token.n);
    else if (token.kind === "value" && typeof token.v === "number") numbers.push(token.v);
    else if (token.kind === "value" && isNameValue(token.v)) name = token.v.name;
    if (token.kind !== "word") continue;
    const { w: operator } = token;
    if (operator === "q") saved.push(pen);
    else if (operator === "Q") pen = saved.pop() ?? pen;
    else if (operator === "m" || operator === "re") outlines++;
    else if (operator === "Do") readPens(resource("XObject", name), pen, pens, work);
    else if (operator === "gs") pen = withState(pen, resources && dictEntry(resources, "ExtGState"), name);
    else pen = changedPen(pen, operator, numbers);
    if (LINE_OPERATORS.has(operator)) pens.line ??= pen;
    if (AREA_OPERATORS.has(operator) && !pens.area) {
      Object.assign(pens, { area: pen, isAreaOutline: outlines > 1 && !LINE_OPERATORS.has(operator) });
    }
    if (LINE_OPERATORS.has(operator) || AREA_OPERATORS.has(operator) || operator === "n") outlines = 0;
    numbers = [];
  }
}

function changedPen(pen: Pen, operator: string, numbers: readonly number[]): Pen {
  switch (operator) {
    case "G":
    case "RG":
    case "K":
    case "CS":
    case "SC":
    case "SCN":
      return { ...pen, line: toldColour(numbers) };
    case "g":
    case "rg":
    case "k":
    case "cs":
    case "sc":
    case "scn":
      return { ...pen, area: toldColour(numbers) };
    case "w":
      return { ...pen, width: numbers[0] ?? pen.width };
    case "d":
      return { ...pen, dashes: numbers.slice(0, -1) }; // the last one tells where they begin
    case "cm": {
      const [a = 1, b = 0, c = 0, d = 1] = numbers;
      return { ...pen, scale: pen.scale * Math.sqrt(Math.abs(a * d - b * c)) };
    }
    default:
      return pen;
  }
}

/** Black where a colour is told in another way than by its parts, which is at least seen. */
function toldColour(numbers: readonly number[]): Colour {
  return [1, 3, 4].includes(numbers.length) ? colourFromPdf(numbers) : BLACK;
}

function withState(pen: Pen, states: PDFDict | null, name: string): Pen {
  const state = states && dictEntry(states, name);
  if (!state) return pen;
  const opacity = numberEntry(state, "ca") ?? numberEntry(state, "CA") ?? pen.opacity;
  const blend = nameEntry(state, "BM");
  return { ...pen, opacity: clamp(opacity, 0, 1), isMultiplied: blend ? blend === "Multiply" : pen.isMultiplied };
}
