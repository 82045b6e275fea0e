/*
 * Resolves what Word styles say into plain run and paragraph properties. The constructor indexes
 * the styles by type and id, then works out the document's defaults; later calls follow a style's
 * bases, turn the XML elements into property objects and merge them from the most general to the
 * most specific. Throughout, undefined means "not told", so that an earlier value can show
 * through, whereas false or null is an answer that overrides. Chains and the properties of styles
 * are cached, which relies on the XML not changing. List labels are the exception to this: they
 * come from `WordNumbering` and depend on the order of calls.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import { childrenNamed } from "../source-files/packageXml";
import type { Decorations, ParaFormat, WordAlignment } from "./model";
import { WordNumbering } from "./numbering";
import { merged, officeAttribute, officeChild, officeNumber, rgbOf, switchOf, twipsOf } from "./officeValues";
import type { WordTheme } from "./wordTheme";

type StyleType = "paragraph" | "character" | "table";

/** What an `rPr` sets. */
export interface RunProps extends Decorations {
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly size?: number;
  readonly font?: string;
  readonly color?: Rgb;
  readonly smallCaps?: boolean;
  readonly hidden?: boolean;
}

/**
 * Bounds the walk through `basedOn`; bases further up are ignored.
 */
const LONGEST_CHAIN = 8;
/**
 * Sizes are told in half points, so this is 1000 points.
 */
const MAX_HALF_POINTS = 2000;

const HIGHLIGHTS: Readonly<Record<string, Rgb>> = {
  yellow: [1, 1, 0],
  green: [0, 1, 0],
  cyan: [0, 1, 1],
  magenta: [1, 0, 1],
  blue: [0, 0, 1],
  red: [1, 0, 0],
  darkBlue: [0, 0, 0.5],
  darkCyan: [0, 0.5, 0.5],
  darkGreen: [0, 0.5, 0],
  darkMagenta: [0.5, 0, 0.5],
  darkRed: [0.5, 0, 0],
  darkYellow: [0.5, 0.5, 0],
  darkGray: [0.5, 0.5, 0.5],
  lightGray: [0.75, 0.75, 0.75],
  black: [0, 0, 0],
  white: [1, 1, 1],
};

/**
 * The names that are passed on as they are; others that draw a line become a plain one.
 */
const UNDERLINES: ReadonlySet<string> = new Set([
  ...["words", "double", "thick", "dotted", "dottedHeavy", "dash", "dashedHeavy", "dashLong", "dashLongHeavy"],
  ...["dotDash", "dashDotHeavy", "dotDotDash", "dashDotDotHeavy", "wave", "wavyHeavy", "wavyDouble"],
]);

/** True is a plain line. */
function underlineOf(element: XmlElement): boolean | string {
  // An underline element without a value counts as "single", which isn't in the set and so gives
  // true.
  const name = officeAttribute(element) ?? "single";
  if (name === "none") return false;
  if (name === "wavy") return "wave";
  return UNDERLINES.has(name) ? name : true;
}

/**
 * The lowest layer of every format: it fills in what the document's own defaults leave out.
 */
const PLAIN_FORMAT: ParaFormat = { before: 0, after: 0, line: 1, rule: "auto", any: false, style: "" };

/** The styles of a document, and what it says of text that has none. */
export class WordStyles {
  /**
   * By type and id in one key, such as "paragraph Heading1", as styles of two types may share an
   * id.
   */
  readonly #styles = new Map<string, XmlElement>();
  readonly #defaults = new Map<string, XmlElement>();
  readonly #chains = new Map<string, readonly XmlElement[]>();
  readonly #props = new Map<XmlElement, RunProps>();
  /**
   * Holds the formats of styles; those of single paragraphs are worked out anew.
   */
  readonly #formats = new Map<XmlElement, Partial<ParaFormat>>();
  /** Of all text. */
  readonly def: RunProps;
  readonly #defaultFormat: ParaFormat;

  constructor(
    root: XmlElement | null,
    readonly theme: WordTheme,
    private readonly numbering = new WordNumbering(null),
  ) {
    for (const style of root ? childrenNamed(root, "style") : []) {
      const type = officeAttribute(style, "type") ?? "paragraph";
      // Of two styles with the same type and id the later one stays, but of two defaults of a type
      // the first one does.
      this.#styles.set(`${type} ${officeAttribute(style, "styleId")}`, style);
      if (officeAttribute(style, "default") === "1" || officeAttribute(style, "default") === "true") {
        if (!this.#defaults.has(type)) this.#defaults.set(type, style);
      }
    }
    const defaults = officeChild(root, "docDefaults");
    const rPr = officeChild(officeChild(defaults, "rPrDefault"), "rPr");
    // Must come before the format below, which takes its font and size from here.
    this.def = this.rprOf(rPr);
    const format = this.#formatOf(officeChild(officeChild(defaults, "pPrDefault"), "pPr"), this.def);
    this.#defaultFormat = merged<ParaFormat>(PLAIN_FORMAT, format as ParaFormat);
  }

  /** A style after those that it is based on; the default one without an id. */
  styleChain(type: StyleType, id: string | null): readonly XmlElement[] {
    // Without an id the key ends in a blank.
    const key = `${type} ${id ?? ""}`;
    const known = this.#chains.get(key);
    if (known) return known;
    const chain: XmlElement[] = [];
    let style = id === null ? this.#defaults.get(type) : this.#styles.get(key);
    // A style that is based on itself, directly or in a circle, ends the walk when it comes up
    // again.
    while (style && !chain.includes(style) && chain.length < LONGEST_CHAIN) {
      chain.push(style);
      style = this.#styles.get(`${type} ${officeAttribute(officeChild(style, "basedOn"))}`);
    }
    // Gathered from the style up to its bases, then turned around: Heading2 based on Heading1
    // based on Normal ends as Normal, Heading1, Heading2. Merging in that order lets the closest
    // style win.
    chain.reverse();
    // An unknown id is kept too, as an empty chain.
    this.#chains.set(key, chain);
    return chain;
  }

  rprOf(rPr: XmlElement | null): RunProps {
    if (!rPr) return {};
    // In half points: 24 gives 12 points. Zero, negative and overly large sizes count as not told.
    const size = officeNumber(officeChild(rPr, "sz"));
    const underline = officeChild(rPr, "u");
    // Double wins over single. If either switch is told and neither is on, the result is false,
    // which ends a line taken from a style.
    const [strike, double] = [switchOf(rPr, "strike"), switchOf(rPr, "dstrike")];
    // A name that isn't in `HIGHLIGHTS`, such as "none", gives null and not undefined, so that it
    // can take away the highlight of a style. `Object.hasOwn` keeps names like "constructor" from
    // finding something inherited.
    const highlight = officeAttribute(officeChild(rPr, "highlight"));
    // In twentieths of a point: 20 gives 1. The result is kept between -5 and 30 points.
    const spacing = officeNumber(officeChild(rPr, "spacing"));
    return {
      bold: switchOf(rPr, "b"),
      italic: switchOf(rPr, "i"),
      size: size !== null && size > 0 && size <= MAX_HALF_POINTS ? size / 2 : undefined,
      font: this.theme.face(officeChild(rPr, "rFonts")) ?? undefined,
      underline: underline ? underlineOf(underline) : undefined,
      underlineColor: rgbOf(this.theme.colour(underline, "color")),
      strike: strike === undefined && double === undefined ? undefined : double ? "double" : strike === true,
      smallCaps: switchOf(rPr, "smallCaps"),
      hidden: switchOf(rPr, "vanish"),
      highlight: highlight === null ? undefined : Object.hasOwn(HIGHLIGHTS, highlight) ? HIGHLIGHTS[highlight] : null,
      spacing: spacing === null ? undefined : clamp(spacing / 20, -5, 30),
      color: rgbOf(this.theme.colour(officeChild(rPr, "color"), "val")),
    };
  }

  /** What a chain of styles sets together. */
  propsOf(chain: readonly XmlElement[]): RunProps {
    // Expects the bases first, as `styleChain` gives them.
    return merged<RunProps>(...chain.map((style) => this.#propsOf(style)));
  }

  #propsOf(style: XmlElement): RunProps {
    const known = this.#props.get(style);
    if (known) return known;
    const props = this.rprOf(officeChild(style, "rPr"));
    this.#props.set(style, props);
    return props;
  }

  /** What the style of a paragraph sets. */
  paragraphProps(id: string | null): RunProps {
    return this.propsOf(this.#paragraphChain(id));
  }

  #paragraphChain(id: string | null): readonly XmlElement[] {
    // The default style lies beneath every other, even one that isn't based on it. If it is, the
    // default comes twice, which changes nothing because the same values are merged again.
    const usual = this.styleChain("paragraph", null);
    return id === null ? usual : [...usual, ...this.styleChain("paragraph", id)];
  }

  /** The format of a paragraph; `extra` are properties that its table gives it. */
  resolveFmt(pPr: XmlElement | null, extra: readonly XmlElement[] = []): ParaFormat {
    const id = officeAttribute(officeChild(pPr, "pStyle"));
    const styles = this.#paragraphChain(id).map((style) => {
      const known = this.#formats.get(style);
      if (known) return known;
      // Hands over the font and size of the style too, so that `resolveFmt` can tell them along
      // with the spacing.
      const format = this.#formatOf(officeChild(style, "pPr"), this.#propsOf(style));
      this.#formats.set(style, format);
      return format;
    });
    const given = extra.map((element) => this.#formatOf(element));
    // From weakest to strongest: the defaults, the table's properties, the styles, the paragraph's
    // own. If a table style sets the space after to 0 and the default paragraph style sets it to
    // 8, the paragraph gets 8.
    const parts = [this.#defaultFormat, ...given, ...styles, this.#formatOf(pPr), { style: id ?? "" }];
    return merged<ParaFormat>(...(parts as ParaFormat[]));
  }

  /** Whether the end of a paragraph is hidden text: then it has no number, and no line unless something else in it shows. */
  hidesEnd(pPr: XmlElement | null): boolean {
    const style = this.paragraphProps(officeAttribute(officeChild(pPr, "pStyle")));
    // The paragraph's own mark decides if it says anything, so an explicit "off" shows the end
    // again though the style hides it.
    return switchOf(officeChild(pPr, "rPr"), "vanish") ?? style.hidden ?? false;
  }

  /** The number or bullet before a paragraph, which itself or its style makes part of a list. Ask once for each, in order. */
  nextLabel(pPr: XmlElement | null): string {
    const style = officeAttribute(officeChild(pPr, "pStyle"));
    // From the closest to the most general: the paragraph, its style, then the bases. `find` below
    // takes the first that tells something, hence the `reverse` of a chain that has its bases
    // first.
    const places = [
      pPr,
      ...this.styleChain("paragraph", style)
        .map((one) => officeChild(one, "pPr"))
        .reverse(),
    ];
    const lists = places.map((place) => officeChild(place, "numPr"));
    const idOf = (list: XmlElement | null) => officeAttribute(officeChild(list, "numId"));
    // The list and the level are looked up apart. A paragraph may name list 3 while its style
    // gives level 1, and together they ask for level 1 of list 3.
    const id = lists.map(idOf).find((one) => one !== null);
    const level = lists.map((list) => officeNumber(officeChild(list, "ilvl"))).find((one) => one !== null);
    return id ? this.numbering.next(id, level ?? 0) : "";
  }

  #formatOf(pPr: XmlElement | null, { font, size }: RunProps = {}): Partial<ParaFormat> {
    const spacing = officeChild(pPr, "spacing");
    const [before, after] = [twipsOf(spacing, "before"), twipsOf(spacing, "after")];
    const line = lineOf(spacing);
    // What isn't told stays undefined. `any` in particular is true or undefined, never false, so a
    // layer without spacing can't undo what an earlier one noted.
    return {
      before: before ?? undefined,
      after: after ?? undefined,
      ...line,
      any: before !== null || after !== null || line ? true : undefined,
      keepNext: switchOf(pPr, "keepNext"),
      align: alignmentOf(officeAttribute(officeChild(pPr, "jc"))),
      newPage: switchOf(pPr, "pageBreakBefore"),
      contextual: switchOf(pPr, "contextualSpacing"),
      font,
      size,
    };
  }
}

function alignmentOf(name: string | null): WordAlignment | undefined {
  if (name === "center") return "center";
  // Not told, so that the style's alignment holds. Other names, "both" among them, end up as left
  // below.
  if (name === null) return undefined;
  return name === "right" || name === "end" ? "right" : "left";
}

/**
 * In the "auto" rule 240 units are one line: 360 gives 1.5.
 */
const LINE_UNITS = 240;
const MOST_LINES = 10;

function lineOf(spacing: XmlElement | null): Pick<ParaFormat, "line" | "rule"> | null {
  const rule = officeAttribute(spacing, "lineRule");
  const line = twipsOf(spacing, "line", 1);
  // Here the value is a length and not a multiple of lines, so it isn't divided by `LINE_UNITS`.
  if (rule === "exact" || rule === "atLeast") return line === null ? null : { line, rule };
  const units = officeNumber(spacing, "line");
  // Above ten lines, or at zero and below, the value is dropped and the inherited line height
  // holds.
  const isUsable = units !== null && units > 0 && units <= MOST_LINES * LINE_UNITS;
  return isUsable ? { line: units / LINE_UNITS, rule: "auto" } : null;
}
