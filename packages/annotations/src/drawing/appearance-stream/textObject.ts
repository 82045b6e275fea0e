import type { Point } from "@quorvel/core/geometry/geometry";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import type { MarkupFont } from "../../model/markupRecord";
import type { TextForm } from "./appearance";
import type { MarkupFaceRun } from "./faceRuns";
import { fillColour, operator } from "./operators";
import type { StreamResources } from "./resources";
import { showTextOperators, typedGlyphs } from "./showText";
import type { PlacedPiece } from "./textLayout";

const MAX_ACTUAL_TEXT = 256;
/** The joiner and the direction controls, which nobody typed to be copied. */
const CONTROLS = /[\u200d\u202a-\u202e\u2066-\u2069]/g;

/** How far text leans whose font has no italic face of its own. */
const SYNTHETIC_ITALIC_SLANT = 0.25;

/** Turns a point as the text is turned. */
export type TurnPoint = (point: Point) => Point;

/** The operators of a text object, without those that set what is set so already. */
class TextObject {
  private readonly operators = ["BT"];
  private readonly settings = new Map([["Tw", operator("Tw", 0)]]);

  constructor(
    private readonly resources: StreamResources,
    private readonly isBlank = false,
  ) {}

  add(...operators: readonly string[]): void {
    this.operators.push(...operators);
  }

  set(setting: string): void {
    const name = setting.slice(setting.lastIndexOf(" ") + 1);
    if (this.settings.get(name) !== setting) this.add(setting);
    this.settings.set(name, setting);
  }

  setFont({ face }: MarkupFaceRun, font: MarkupFont): void {
    const name = face ? this.resources.addFace(face) : this.resources.addStandardFont(font, this.isBlank);
    this.set(operator("Tf", `/${name}`, font.size));
  }

  end(): readonly string[] {
    return [...this.operators, "ET"];
  }
}

/** `isBlank` is for text that isn't to be found and copied. */
export function textObject(
  pieces: readonly PlacedPiece[],
  angle: number,
  turn: TurnPoint,
  resources: StreamResources,
  isBlank: boolean,
): readonly string[] {
  const text = new TextObject(resources, isBlank);
  for (const piece of pieces) {
    const at = turn(piece.at);
    const place = operator("Tm", ...directions(angle, piece.isSlanted), at.x, at.y);
    const isRightToLeft = piece.level % 2 === 1;
    const actualText = isBlank || !piece.copied ? null : beginActualText(piece.copied);
    text.set(fillColour(piece.font.colour));
    // Some readers overlook a form that shows a blank alone.
    if (actualText && isRightToLeft && piece.text.trim() !== "") {
      const form = resources.addForm(signForm(piece, at, place, resources));
      text.add("ET", actualText, operator("Do", `/${form}`), "EMC", "BT");
      continue;
    }
    text.add(place);
    if (actualText) text.add(actualText);
    if (isRightToLeft) showGlyphs(text, piece);
    else showRuns(text, piece);
    if (actualText) text.add("EMC");
  }
  return text.end();
}

/** The first four numbers of a text matrix. */
function directions(angle: number, isSlanted: boolean): number[] {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const slant = isSlanted ? SYNTHETIC_ITALIC_SLANT : 0;
  return [cos, sin, slant * cos - sin, slant * sin + cos];
}

function showRuns(text: TextObject, piece: PlacedPiece): void {
  const { font, standardFont, runs, wordSpacing } = piece;
  text.set(operator("Tw", wordSpacing));
  for (const run of runs) {
    text.setFont(run, font);
    text.add(showTextOperators(run, standardFont, (wordSpacing * 1000) / font.size, font.size));
  }
}

/**
 * Text that runs from right to left is shown glyph by glyph in the order in which it was typed: some readers copy the
 * glyphs as they come, the others by their places.
 */
function showGlyphs(text: TextObject, piece: PlacedPiece): void {
  const { font, standardFont, runs, wordSpacing } = piece;
  let from = { x: 0, y: 0 };
  for (const glyph of typedGlyphs(runs, standardFont, (wordSpacing * 1000) / font.size)) {
    const [x, y] = [glyph.x - from.x, glyph.y - from.y];
    text.setFont(glyph.run, font);
    if (x !== 0 || y !== 0) text.add(operator("Td", (x * font.size) / 1000, (y * font.size) / 1000));
    const show = operator("Tj", glyph.shown);
    // Without the span, some readers join a mark to the letter before it and turn the two around.
    text.add(...(glyph.isSilent ? ["/Span BMC", show, "EMC"] : [show]));
    from = glyph;
  }
}

/**
 * Draws a sign among right-to-left words that is to be copied as another text than its glyph's. Readers that turn
 * brackets back by themselves would do so with that text too, but they don't see it outside a form.
 */
function signForm(piece: PlacedPiece, at: Point, place: string, resources: StreamResources): TextForm {
  const text = new TextObject(resources);
  text.add(place);
  showGlyphs(text, piece);
  const side = 2 * piece.width + 4 * piece.font.size;
  return { bbox: rectAbout(at, side, side), content: text.end().join("\n") };
}

/** The digits of a PDF text string; null for a text that is empty or too long to stand in for a few glyphs. */
export function actualTextHex(text: string): string | null {
  const units = text.replace(CONTROLS, "").split("");
  if (units.length === 0 || units.length > MAX_ACTUAL_TEXT) return null;
  return `FEFF${units.map((unit) => unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")).join("")}`;
}

/** The operator that begins a span which is copied as the text, up to the next EMC; null where the text can't tell. */
function beginActualText(text: string): string | null {
  const digits = actualTextHex(text);
  return digits && operator("BDC", "/Span", `<</ActualText <${digits}>>>`);
}
