import { escapeXmlValue } from "@quorvel/core/guardedXml";
import type { EdgeLook } from "../../reading/segments";
import { borderStyleOf, EDGE_BOTTOM, EDGE_LEFT, EDGE_RIGHT, EDGE_TOP } from "../../reading/tableBorders";
import { XML_HEAD } from "../officePackage";
import type { SpreadsheetCell } from "./grid";

export const SHEET_NAMESPACE = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";

/** In the order that the format asks for, each with its place among a cell's looks. */
const SIDES = [
  ["left", EDGE_LEFT, 1],
  ["right", EDGE_RIGHT, 3],
  ["top", EDGE_TOP, 0],
  ["bottom", EDGE_BOTTOM, 2],
] as const;

const THIN: Pick<EdgeLook, "w" | "color"> = { w: 1, color: "000000" };
const EDGE_SETS = 16;
const FONTS = ["", "<b/>", "<i/>", "<b/><i/>"] as const;

/** What every workbook has before its own. */
const PLAIN_FILLS = ["none", "gray125"].map((kind) => `<fill><patternFill patternType="${kind}"/></fill>`);
const PLAIN_BORDERS = Array.from({ length: EDGE_SETS }, (_, edges) => borderXml(edges, []));
const PLAIN_FORMATS = PLAIN_BORDERS.flatMap((_, border) => FONTS.map((_, font) => formatXml({ font, border })));

/** Borders and fills of its own that a workbook may have, and formats made of them. */
const MAX_OWN = 2000;
const MAX_FORMATS = 60_000;
/** Own formats of numbers are counted from here. */
const FIRST_NUMBER_FORMAT = 164;

interface CellFormat {
  readonly font: number;
  readonly border: number;
  readonly fill?: number;
  readonly number?: number;
  readonly valign?: SpreadsheetCell["valign"];
  readonly wraps?: boolean;
}

/** The looks of all cells of a workbook, each written once and known by its number. */
export class CellStyles {
  readonly #borders = new NumberedTexts(PLAIN_BORDERS, PLAIN_BORDERS.length + MAX_OWN);
  readonly #fills = new NumberedTexts(PLAIN_FILLS, PLAIN_FILLS.length + MAX_OWN);
  readonly #formats = new NumberedTexts(PLAIN_FORMATS, MAX_FORMATS);
  readonly #numberFormats = new NumberedTexts([], MAX_OWN);

  /** The number of the cell's format. A number in it can have one of its own, such as "0.00". */
  of(
    { bold, italic, edges, looks = [], fill: colour, valign, wraps }: SpreadsheetCell,
    numberFormat?: string | null,
  ): number {
    const font = Number(bold) + 2 * Number(italic);
    const border = this.#borders.numberOf(borderXml(edges, looks)) ?? edges;
    const solid = `<fill><patternFill patternType="solid"><fgColor rgb="FF${colour?.toUpperCase()}"/><bgColor indexed="64"/></patternFill></fill>`;
    const fill = colour ? (this.#fills.numberOf(solid) ?? undefined) : undefined;
    const ownNumber = numberFormat ? this.#numberFormats.numberOf(numberFormat) : null;
    const number = ownNumber === null ? undefined : FIRST_NUMBER_FORMAT + ownNumber;
    return (
      this.#formats.numberOf(formatXml({ font, border, fill, number, valign, wraps })) ?? font + FONTS.length * edges
    );
  }

  /** The part of the workbook that holds them. */
  write(): string {
    const fonts = FONTS.map((looks) => `<font>${looks}<sz val="11"/><name val="Calibri"/></font>`);
    const numbers = this.#numberFormats.texts.map(
      (code, index) => `<numFmt numFmtId="${FIRST_NUMBER_FORMAT + index}" formatCode="${escapeXmlValue(code)}"/>`,
    );
    const plain = '<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>';
    return [
      `${XML_HEAD}<styleSheet xmlns="${SHEET_NAMESPACE}">`,
      numbers.length > 0 ? listXml("numFmts", numbers) : "",
      listXml("fonts", fonts),
      listXml("fills", this.#fills.texts),
      listXml("borders", this.#borders.texts),
      listXml("cellStyleXfs", [plain]),
      listXml("cellXfs", this.#formats.texts),
      listXml("cellStyles", ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
      "</styleSheet>",
    ].join("");
  }
}

/** Gives each text a number, the same one each time. */
class NumberedTexts {
  readonly #numbers: Map<string, number>;

  constructor(
    first: readonly string[],
    private readonly most: number,
  ) {
    this.#numbers = new Map(first.map((text, number) => [text, number]));
  }

  /** Null when there are too many. */
  numberOf(text: string): number | null {
    const known = this.#numbers.get(text);
    if (known !== undefined) return known;
    const number = this.#numbers.size;
    if (number >= this.most) return null;
    this.#numbers.set(text, number);
    return number;
  }

  get texts(): string[] {
    return [...this.#numbers.keys()];
  }
}

function listXml(name: string, items: readonly string[]): string {
  return `<${name} count="${items.length}">${items.join("")}</${name}>`;
}

/** A side whose look isn't known is thin and black. */
function borderXml(edges: number, looks: readonly (EdgeLook | null)[]): string {
  const sides = SIDES.map(([side, edge, place]) => {
    if (!(edges & edge)) return `<${side}/>`;
    const look = looks[place] ?? THIN;
    const colour = look.color === "000000" ? 'auto="1"' : `rgb="FF${look.color.toUpperCase()}"`;
    return `<${side} style="${borderStyleOf(look)}"><color ${colour}/></${side}>`;
  });
  return `<border>${sides.join("")}<diagonal/></border>`;
}

function formatXml({ font, border, fill = 0, number = 0, valign, wraps }: CellFormat): string {
  const applied = [
    number > 0 && ' applyNumberFormat="1"',
    font > 0 && ' applyFont="1"',
    border > 0 && ' applyBorder="1"',
    fill > 0 && ' applyFill="1"',
    (valign || wraps) && ' applyAlignment="1"',
  ];
  const ids = `numFmtId="${number}" fontId="${font}" fillId="${fill}" borderId="${border}" xfId="0"`;
  const place = `${valign ? ` vertical="${valign}"` : ""}${wraps ? ' wrapText="1"' : ""}`;
  const alignment = place ? `<alignment${place}/>` : "";
  return `<xf ${ids}${applied.filter(Boolean).join("")}>${alignment}</xf>`;
}
