/*
 * Reads the style of a table into borders, indent, cell margins and a map of formats by part, such
 * as "firstRow". `tableStyle` walks the style chain from the base to the style itself and joins
 * what it finds, so the closest style wins. The small readers for edges, margins and fills also
 * serve the table's and the cells' own properties. In edges, undefined is "not told" and null is
 * "no edge"; keeping the two apart is what lets a cell remove a border.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import { childrenNamed } from "../source-files/packageXml";
import type { CellEdge, CellSide } from "./model";
import { merged, officeAttribute, officeChild, officeNumber, officeWidth, rgbOf } from "./officeValues";
import type { RunProps, WordStyles } from "./styles";
import type { WordTheme } from "./wordTheme";

/** Null is no edge, which overrides others. */
export type Edges = Partial<Readonly<Record<CellSide | "insideH" | "insideV", CellEdge | null>>>;

export type Margins = Partial<Readonly<Record<CellSide, number>>>;

/** What a style gives some cells of a table, such as the first row. */
export interface CondFormat {
  readonly props: RunProps;
  readonly fill?: Rgb;
  /**
   * The `pPr` elements are kept unread, because `resolveFmt` has to place them between the
   * document's defaults and the paragraph's styles.
   */
  readonly paragraphs: readonly XmlElement[];
  readonly edges: Edges;
}

export interface TableStyle {
  readonly edges: Edges;
  readonly indent: number | null;
  readonly margins: Margins;
  readonly formats: ReadonlyMap<string, CondFormat>;
}

export const MAX_MARGIN = 14_400;
const NO_FORMAT: CondFormat = { props: {}, paragraphs: [], edges: {} };

/**
 * Later formats override earlier ones. Paragraph properties are lined up instead of merged, with
 * the later ones last, so that they win when `resolveFmt` merges them.
 */
export function joinedFormat(...formats: readonly (CondFormat | undefined)[]): CondFormat {
  return formats.reduce<CondFormat>((joined, format) => {
    // A part that the style doesn't describe comes as undefined and changes nothing.
    if (!format) return joined;
    return {
      props: merged(joined.props, format.props),
      fill: format.fill ?? joined.fill,
      paragraphs: [...joined.paragraphs, ...format.paragraphs],
      edges: merged(joined.edges, format.edges),
    };
  }, NO_FORMAT);
}

/** What the style of a table gives it; the default one gives borders alone. */
export function tableStyle(styles: WordStyles, id: string | null): TableStyle {
  let edges: Edges = {};
  let margins: Margins = {};
  let indent: number | null = null;
  const formats = new Map<string, CondFormat>();
  // Joins with what a base style gave the same part: if the base fills the first row and the style
  // makes it bold, both stay.
  const add = (type: string, format: CondFormat) => formats.set(type, joinedFormat(formats.get(type), format));
  for (const style of styles.styleChain("table", id)) {
    const tblPr = officeChild(style, "tblPr");
    edges = merged(edges, edgesOf(officeChild(tblPr, "tblBorders"), styles.theme));
    if (id === null) continue;
    // A style that tells no indent keeps that of its base.
    indent = officeWidth(officeChild(tblPr, "tblInd"), MAX_MARGIN) ?? indent;
    margins = merged(margins, marginsOf(officeChild(tblPr, "tblCellMar")));
    const paragraphs = officeChild(style, "pPr");
    // Paragraph properties of the style itself go under "wholeTable", the part that `TableLook`
    // puts first, so any other part can override them.
    if (paragraphs) add("wholeTable", { ...NO_FORMAT, paragraphs: [paragraphs] });
    for (const element of childrenNamed(style, "tblStylePr")) {
      const [pPr, tcPr] = [officeChild(element, "pPr"), officeChild(element, "tcPr")];
      // The font is taken out; in cells it comes from the paragraph's resolved format instead.
      const { font: _, ...props } = styles.rprOf(officeChild(element, "rPr"));
      add(officeAttribute(element, "type") ?? "", {
        props,
        fill: fillOf(officeChild(tcPr, "shd"), styles.theme),
        paragraphs: pPr ? [pPr] : [],
        edges: edgesOf(officeChild(tcPr, "tcBorders"), styles.theme),
      });
    }
  }
  return { edges, indent, margins, formats };
}

/**
 * The older and the newer names of a side; the first one present is used.
 */
const SIDES = {
  top: ["top"],
  left: ["left", "start"],
  bottom: ["bottom"],
  right: ["right", "end"],
} as const;

export function edgesOf(borders: XmlElement | null, theme: WordTheme): Edges {
  if (!borders) return {};
  const edge = (...names: readonly string[]) => {
    const element = names.map((name) => officeChild(borders, name)).find(Boolean);
    // An absent element is undefined and leaves the edge to others, while "none" becomes null in
    // `edgeOf`.
    return element ? edgeOf(element, theme) : undefined;
  };
  return {
    top: edge(...SIDES.top),
    left: edge(...SIDES.left),
    bottom: edge(...SIDES.bottom),
    right: edge(...SIDES.right),
    insideH: edge("insideH"),
    insideV: edge("insideV"),
  };
}

const MAX_EDGE = 6;
/**
 * Tested before the plain "thick" below, so that "thickThinSmallGap" counts as several lines.
 */
const SEVERAL_LINES = /^(double|triple|thinThick|thickThin)/;

function edgeOf(element: XmlElement, theme: WordTheme): CellEdge | null {
  const kind = officeAttribute(element);
  if (!kind || kind === "nil" || kind === "none") return null;
  const size = officeNumber(element, "sz");
  const isDouble = SEVERAL_LINES.test(kind);
  const times = isDouble ? 3 : kind.startsWith("thick") ? 2 : 1;
  // In eighths of a point: 4 gives 0.5.
  const width = size === null ? 0.5 : clamp(size / 8, 0.25, MAX_EDGE);
  const style = isDouble ? "double" : dashOf(kind);
  const color = rgbOf(theme.colour(element, "color")) ?? [0, 0, 0];
  // Several lines need three times the width for two lines and a gap, so a double edge of size 4
  // is 1.5 wide. The limit applies again after that: size 24 would give 9 and becomes 6.
  return { w: Math.min(width * times, MAX_EDGE), color, ...(style && { style }) };
}

function dashOf(kind: string): CellEdge["style"] {
  if (/^(dashed|dashSmallGap)/.test(kind)) return "dashed";
  if (/^(dotDash|dotDotDash)/.test(kind)) return "dotDash";
  // Kinds without a dash of their own are undefined here, and the edge then carries no `style`.
  return kind === "dotted" ? "dotted" : undefined;
}

export function marginsOf(element: XmlElement | null): Margins {
  if (!element) return {};
  const margin = (names: readonly string[]) => {
    const side = names.map((name) => officeChild(element, name)).find(Boolean) ?? null;
    // Undefined lets the margin of the style or of the table show through when the layers are
    // merged.
    return officeWidth(side, MAX_MARGIN) ?? undefined;
  };
  return {
    top: margin(SIDES.top),
    left: margin(SIDES.left),
    bottom: margin(SIDES.bottom),
    right: margin(SIDES.right),
  };
}

export function fillOf(shading: XmlElement | null, theme: WordTheme): Rgb | undefined {
  // "nil" counts as not told, so the fill of the table's style can still show.
  return officeAttribute(shading) === "nil" ? undefined : rgbOf(theme.fill(shading));
}
