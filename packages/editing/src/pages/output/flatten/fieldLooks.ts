/** A simple look for form fields that a file gives none, so that what was filled in shows. */

import {
  dictEntry,
  entryOf,
  finiteNumber,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { hardLines } from "@quorvel/fonts/measuring/lineBreaking";
import { PDFArray, type PDFDict, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, inheritedEntry, nameOrText, textEntry } from "../../frame/dictionaryEntries";
import { placedNumbers } from "./placementMatrix";

/** A text in a field. */
export interface FieldText {
  /** One line stands in the middle; a text of several and the options of a list begin at the top. */
  readonly kind: "line" | "text" | "list";
  readonly lines: readonly string[];
  /** In a list. */
  readonly chosen: ReadonlySet<number>;
  readonly rect: Rect;
  readonly border: number;
  /** What the form calls its font. */
  readonly font: string | null;
  /** Null for one that fits. */
  readonly size: number | null;
  readonly align: "left" | "centre" | "right";
  /** The operands of its colour: grey, RGB or CMYK. */
  readonly colour: readonly number[];
  /** Of equal width, for one letter each. */
  readonly cells: number;
}

export interface FieldLook {
  /** Brings what is drawn from the lower left corner on into a field that is turned. */
  readonly turn: Matrix | null;
  /** The operators of the background and the border. */
  readonly box: string;
  readonly text: FieldText | null;
  readonly mark: FieldMark | null;
}

/** A sign that shows that a box is checked. */
export interface FieldMark {
  readonly rect: Rect;
  /** As a code of the font of signs. */
  readonly code: number;
  readonly size: number | null;
  readonly colour: readonly number[];
}

const [MULTILINE, PASSWORD, RADIO, PUSH_BUTTON, DROP_DOWN, COMB] = [4096, 8192, 32_768, 65_536, 131_072, 16_777_216];
const OFF = "Off";

const MAX_TEXT_CHARACTERS = 2000;
const MAX_CAPTION_CHARACTERS = 200;
const MAX_APPEARANCE_CHARACTERS = 512;
/** More than any list shows at once. */
const MAX_OPTIONS = 200;
const MAX_SIZE = 200;

/** What stands for these signs in their font. */
export const CHECK = "3";
const DISC = "l";

export function fieldType(widget: PDFDict): string | null {
  return nameOrText(inheritedEntry(widget, "FT"));
}

/** A check box or a radio button. */
export function isToggleWidget(widget: PDFDict): boolean {
  return fieldType(widget) === "Btn" && (flagsOf(widget) & PUSH_BUTTON) === 0;
}

/** Null when there is nothing to draw. `form` has what the field doesn't say itself. */
export function flatFieldLook(widget: PDFDict, place: Rect, form: PDFDict | null = null): FieldLook | null {
  if (!(rectWidth(place) > 0 && rectHeight(place) > 0)) return null;
  const type = fieldType(widget);
  const { turn, rect } = uprightPlace(widget, place);
  const look = { turn, box: boxOperators(widget, rect), text: null, mark: null };
  const style = textStyle(widget, rect, form);
  if (type === "Tx") return shown({ ...look, text: valueText(widget, style) });
  if (type === "Ch") return shown({ ...look, text: choiceText(widget, style) });
  if (type !== "Btn") return null;
  return shown(
    isToggleWidget(widget) ? { ...look, mark: markOf(widget, style) } : { ...look, text: captionText(widget, style) },
  );
}

/**
 * A look whose letters alone tell what was chosen in a list, a check box or a radio button. Others tell it by a colour or
 * by lines. Null for the other fields.
 */
export function chosenInWords(widget: PDFDict, place: Rect, form: PDFDict | null): FieldLook | null {
  const isList = fieldType(widget) === "Ch" && (flagsOf(widget) & DROP_DOWN) === 0;
  const look = isList || isToggleWidget(widget) ? flatFieldLook(widget, place, form) : null;
  if (look?.mark) return { ...look, mark: null, text: crossAt(look.mark) };
  if (look?.text?.kind !== "list") return look;
  const { lines, chosen } = look.text;
  const told = lines.filter((_, index) => chosen.has(index));
  return { ...look, text: told.length > 0 ? { ...look.text, lines: told, chosen: new Set() } : null };
}

/** Signs are read as the letters that stand for them in their font. */
function crossAt({ rect, colour }: FieldMark): FieldText {
  const style = { border: 0, font: null, size: null, align: "centre", cells: 0 } as const;
  return { kind: "line", lines: ["X"], chosen: new Set(), rect, colour, ...style };
}

function shown(look: FieldLook): FieldLook | null {
  return look.box || look.text || look.mark ? look : null;
}

function uprightPlace(widget: PDFDict, rect: Rect): { readonly turn: Matrix | null; readonly rect: Rect } {
  const looks = dictEntry(widget, "MK");
  const turns = ((Math.round(((looks && numberEntry(looks, "R")) ?? 0) / 90) % 4) + 4) % 4;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const { x1, y1, x2, y2 } = rect;
  const own = (w: number, h: number) => ({ x1: 0, y1: 0, x2: w, y2: h });
  if (turns === 1) return { turn: [0, 1, -1, 0, x2, y1], rect: own(height, width) };
  if (turns === 2) return { turn: [-1, 0, 0, -1, x2, y2], rect: own(width, height) };
  if (turns === 3) return { turn: [0, -1, 1, 0, x1, y2], rect: own(height, width) };
  return { turn: null, rect };
}

function flagsOf(widget: PDFDict): number {
  return finiteNumber(inheritedEntry(widget, "Ff")) ?? 0;
}

/** What the texts of a field have in common. A size of 0 stands for one that fits. */
function textStyle(widget: PDFDict, rect: Rect, form: PDFDict | null) {
  const shared = (key: string) => inheritedEntry(widget, key) ?? (form ? entryOf(form, key) : undefined);
  const appearance = (nameOrText(shared("DA")) ?? "").slice(0, MAX_APPEARANCE_CHARACTERS);
  const [, font = null, size = "0"] = /\/(\S+)\s+([\d.]+)\s+Tf\b/.exec(appearance) ?? [];
  const looks = dictEntry(widget, "MK");
  return {
    rect,
    border: borderWidth(widget) ?? (looks && coloursOf(looks, "BC") ? 1 : 0),
    font,
    size: Number(size) > 0 ? Math.min(Number(size), MAX_SIZE) : null,
    align: ({ 1: "centre", 2: "right" } as const)[finiteNumber(shared("Q")) ?? 0] ?? ("left" as const),
    colour: daColour(appearance),
    kind: "line" as const,
    chosen: new Set<number>(),
    cells: 0,
  };
}

type TextStyle = ReturnType<typeof textStyle>;

/** Null where the field doesn't say. */
function borderWidth(widget: PDFDict): number | null {
  const style = dictEntry(widget, "BS");
  const list = arrayEntry(widget, "Border");
  const width = style ? numberEntry(style, "W") : list && list.size() > 2 ? finiteNumber(list.lookup(2)) : null;
  return width === null ? null : Math.max(width, 0);
}

const FILL_OPERATORS: Readonly<Record<string, number>> = { g: 1, rg: 3, k: 4 };

/** The colour that a default appearance fills letters with. */
export function daColour(appearance: string): readonly number[] {
  const words = appearance.slice(0, MAX_APPEARANCE_CHARACTERS).split(/\s+/);
  for (let index = words.length - 1; index > 0; index--) {
    const count = FILL_OPERATORS[words[index]] ?? 0;
    const numbers = words.slice(Math.max(index - count, 0), index).map((word) => (word ? Number(word) : Number.NaN));
    if (count > 0 && numbers.length === count && numbers.every(Number.isFinite)) {
      return numbers.map((number) => Math.min(Math.max(number, 0), 1));
    }
  }
  return [0];
}

export function fillOperator(colour: readonly number[]): string {
  return `${placedNumbers(colour)} ${{ 1: "g", 3: "rg" }[colour.length] ?? "k"}`;
}

function boxOperators(widget: PDFDict, rect: Rect): string {
  const looks = dictEntry(widget, "MK");
  const [background, colour] = ["BG", "BC"].map((key) => (looks ? coloursOf(looks, key) : null));
  const { x1, y1 } = rect;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const fill = background && `${fillOperator(background)} ${placedNumbers([x1, y1, width, height])} re f`;
  const line = borderWidth(widget) ?? 1;
  const style = dictEntry(widget, "BS");
  const kind = style && nameEntry(style, "S");
  const edge =
    kind === "U"
      ? `${placedNumbers([x1, y1 + line / 2])} m ${placedNumbers([x1 + width, y1 + line / 2])} l`
      : `${placedNumbers([x1 + line / 2, y1 + line / 2, width - line, height - line])} re`;
  const dashes = kind === "D" && style ? `${dashOperator(style)} ` : "";
  const stroke =
    colour && line > 0 && `${fillOperator(colour).toUpperCase()} ${placedNumbers([line])} w ${dashes}${edge} S`;
  return [fill, stroke].filter((operators) => operators).join("\n");
}

function dashOperator(style: PDFDict): string {
  const lengths = (arrayEntry(style, "D")?.asArray() ?? []).map(
    (value) => finiteNumber(style.context.lookup(value)) ?? 0,
  );
  const isPattern = lengths.some((length) => length > 0) && lengths.every((length) => length >= 0);
  return `[${placedNumbers(isPattern ? lengths : [3])}] 0 d`;
}

function coloursOf(looks: PDFDict, key: string): readonly number[] | null {
  const list = arrayEntry(looks, key);
  const numbers = (list?.asArray() ?? []).map((value) => finiteNumber(looks.context.lookup(value)));
  const isColour = [1, 3, 4].includes(numbers.length) && numbers.every((number) => number !== null);
  return isColour ? numbers : null;
}

function valueText(widget: PDFDict, style: TextStyle): FieldText | null {
  const flags = flagsOf(widget);
  const text = (nameOrText(firstOf(inheritedEntry(widget, "V"))) ?? "").slice(0, MAX_TEXT_CHARACTERS);
  if (!text.trim() || (flags & PASSWORD) !== 0) return null;
  if ((flags & MULTILINE) !== 0) return { ...style, kind: "text", lines: hardLines(text.replaceAll("\t", " ")) };
  const cells = (flags & COMB) !== 0 ? (finiteNumber(inheritedEntry(widget, "MaxLen")) ?? 0) : 0;
  return { ...style, lines: [onOneLine(text)], cells: Math.max(cells, 0) };
}

function onOneLine(text: string): string {
  return text.replace(/[\r\n\t]+/g, " ");
}

function firstOf(value: PDFObject | undefined): PDFObject | undefined {
  return value instanceof PDFArray ? (value.size() > 0 ? value.lookup(0) : undefined) : value;
}

/** The value of a field that drops down; the options of another, from the first one that is seen. */
function choiceText(widget: PDFDict, style: TextStyle): FieldText | null {
  const value = inheritedEntry(widget, "V");
  const values = value instanceof PDFArray ? value.asArray().map((item) => widget.context.lookup(item)) : [value];
  const chosen = new Set(values.map(nameOrText));
  const options = optionsOf(widget);
  const isDropDown = (flagsOf(widget) & DROP_DOWN) !== 0;
  if (isDropDown || options.length === 0) {
    const [first = ""] = [...chosen].map((text) => options.find(({ value }) => value === text)?.text ?? text ?? "");
    const line = onOneLine(first.slice(0, MAX_TEXT_CHARACTERS));
    return line.trim() ? { ...style, lines: [line] } : null;
  }
  const seen = options.slice(Math.max(finiteNumber(inheritedEntry(widget, "TI")) ?? 0, 0)).slice(0, MAX_OPTIONS);
  return {
    ...style,
    kind: "list",
    lines: seen.map(({ text }) => onOneLine(text.slice(0, MAX_CAPTION_CHARACTERS))),
    chosen: new Set(seen.flatMap((option, index) => (chosen.has(option.value) ? [index] : []))),
  };
}

function optionsOf(widget: PDFDict): { readonly value: string; readonly text: string }[] {
  const options = inheritedEntry(widget, "Opt");
  if (!(options instanceof PDFArray)) return [];
  return options.asArray().flatMap((stored) => {
    const option = widget.context.lookup(stored);
    const isPair = option instanceof PDFArray && option.size() >= 2;
    const value = nameOrText(isPair ? option.lookup(0) : option);
    return value === null ? [] : [{ value, text: (isPair && nameOrText(option.lookup(1))) || value }];
  });
}

function captionText(widget: PDFDict, style: TextStyle): FieldText | null {
  const looks = dictEntry(widget, "MK");
  const caption = onOneLine((looks && textEntry(looks, "CA")) ?? "").slice(0, MAX_CAPTION_CHARACTERS);
  return caption.trim() ? { ...style, lines: [caption], align: "centre" } : null;
}

function markOf(widget: PDFDict, { rect, size, colour }: TextStyle): FieldMark | null {
  const isRadio = (flagsOf(widget) & RADIO) !== 0;
  const state = textEntry(widget, "AS");
  const value = nameOrText(inheritedEntry(widget, "V")) ?? "";
  const isOn = state !== null ? state !== OFF : !isRadio && value !== "" && value !== OFF;
  if (!isOn) return null;
  const looks = dictEntry(widget, "MK");
  const caption = (looks && textEntry(looks, "CA")) || (isRadio ? DISC : CHECK);
  return { rect, code: caption.charCodeAt(0), size, colour };
}
