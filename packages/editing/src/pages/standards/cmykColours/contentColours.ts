/*
 * Walks the operators of one piece of content and keeps track of which class of colour space is in
 * force for filling and for stroking, since the numbers of a later sc or scn mean nothing without
 * it. `run` hands the operators in order to `#read`, which updates that state, notes what sets
 * red, green and blue, and records a cut where the text can be rewritten. The cuts are applied
 * together at the end, so their positions refer to the text as it came in. Without a converter the
 * same walk reports and cuts nothing.
 */
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { resourceOf } from "../../content/rewriting/contentParts";
import { applyCuts, type Cut } from "../../content/rewriting/cuts";
import { contentOps, MAX_CONTENT_OPS, type RawContentOp } from "../../content/streams/contentOps";
import type { InkConverter } from "../colour-profiles/pressProfile";
import { type ColourClass, colourClass, isPalette, isRgbPattern, roundedInk } from "./colourClasses";

/**
 * "palette" and "pattern" stand for colours that are red, green and blue by way of these, "inherited" for those that are in
 * force where the content is drawn.
 */
type PaintClass = ColourClass | "palette" | "pattern" | "inherited";

/**
 * `#set` replaces this object as a whole instead of changing it, so "q" can save the object itself
 * without a copy.
 */
interface Paints {
  readonly fill: PaintClass;
  readonly stroke: PaintClass;
}

export interface ContentColours {
  /** Null when nothing was converted. */
  readonly text: string | null;
  /** The operators that set red, green and blue. */
  readonly rgb: readonly string[];
  /**
   * Reasons why colours stay as they are. A reason appears once however often it occurs, and it
   * doesn't rule out that other colours in the same text were converted.
   */
  readonly blocked: readonly string[];
}

/** Finds the colours that content sets as red, green and blue, and writes them as inks when there is a converter. */
export function convertContent(
  text: string,
  resources: PDFDict | null,
  converter: InkConverter | null,
): ContentColours {
  return new ContentConverter(text, resources, converter).run();
}

/**
 * An operator that isn't listed here counts as one for filling.
 */
const STROKING = new Set(["CS", "RG", "G", "K", "SC", "SCN"]);

class ContentConverter {
  readonly #cuts: Cut[] = [];
  readonly #rgb: string[] = [];
  readonly #blocked = new Set<string>();
  readonly #saved: Paints[] = [];
  /**
   * Content such as a form starts with the colours of whoever draws it, so the class is unknown
   * until an operator sets one.
   */
  #paints: Paints = { fill: "inherited", stroke: "inherited" };

  constructor(
    private readonly text: string,
    private readonly resources: PDFDict | null,
    private readonly converter: InkConverter | null,
  ) {}

  run(): ContentColours {
    let operations = 0;
    for (const operation of contentOps(this.text)) {
      operations++;
      this.#read(operation);
    }
    // At the limit the walk may have ended before the text did, so the cuts are dropped rather
    // than converting half of it.
    if (operations >= MAX_CONTENT_OPS) return { text: null, rgb: this.#rgb, blocked: ["content too large"] };
    return { text: applyCuts(this.text, this.#cuts), rgb: this.#rgb, blocked: [...this.#blocked] };
  }

  #read(operation: RawContentOp): void {
    const { op } = operation;
    switch (op) {
      case "q":
        this.#saved.push(this.#paints);
        break;
      case "Q":
        // A "Q" without its "q" leaves the paints as they are.
        this.#paints = this.#saved.pop() ?? this.#paints;
        break;
      case "cs":
      case "CS":
        this.#setSpace(operation);
        break;
      case "rg":
      case "RG":
        this.#rgb.push(op);
        this.#set(op, this.#convert(operation, op === "rg" ? "k" : "K") ? "cmyk" : "rgb");
        break;
      case "g":
      case "G":
        this.#set(op, "gray");
        break;
      case "k":
      case "K":
        this.#set(op, "cmyk");
        break;
      case "sc":
      case "scn":
      case "SC":
      case "SCN":
        this.#setColour(operation);
        break;
      case "BI":
        if (this.#isRgbImage(this.text.slice(operation.start, operation.end))) this.#blocked.add("an inline RGB image");
        break;
    }
  }

  #set(op: string, paint: PaintClass): void {
    this.#paints = { ...this.#paints, [STROKING.has(op) ? "stroke" : "fill"]: paint };
  }

  #setSpace({ op, operands, start, end }: RawContentOp): void {
    const paint = this.#classOf(operands[0]);
    this.#set(op, paint);
    if (paint !== "rgb" && paint !== "palette" && paint !== "pattern") return;
    this.#rgb.push(op);
    // Palettes and patterns keep their names: what these stand for is converted.
    if (this.converter && paint === "rgb") this.#cuts.push({ start, end, text: `/DeviceCMYK ${op}` });
  }

  /**
   * Device names are settled before the resources are asked. `colourClass` gives "rgb" for a
   * palette too, so `isPalette` has to tell it apart: its operand is an index, which must not be
   * converted as a colour.
   */
  #classOf(name: string | undefined): PaintClass {
    const device = { "/DeviceRGB": "rgb", "/DeviceGray": "gray", "/DeviceCMYK": "cmyk" } as const;
    if (name && Object.hasOwn(device, name)) return device[name as keyof typeof device];
    const space = resourceOf(this.resources, "ColorSpace", name);
    if (!space || !this.resources) return "other";
    const { context } = this.resources;
    if (isRgbPattern(context, space)) return "pattern";
    const paint = colourClass(context, space);
    return paint === "rgb" && isPalette(context, space) ? "palette" : paint;
  }

  #setColour(operation: RawContentOp): void {
    const { op, operands } = operation;
    const paint = this.#paints[STROKING.has(op) ? "stroke" : "fill"];
    const isPattern = operands.at(-1)?.startsWith("/") ?? false;
    if (isPattern && operands.length === 1) return; // it has colours of its own
    // When the space is inherited, the number of operands decides: three are taken for red, green
    // and blue, while one or four are left alone.
    const isRgb = paint === "rgb" || (paint === "inherited" && operands.length === 3);
    if (isPattern ? paint !== "pattern" : !isRgb) return;
    if (!this.converter) this.#rgb.push(op);
    else this.#convert(operation, isPattern ? `${operands.at(-1)} ${op}` : op);
  }

  /** Writes the first three operands as four. False where that isn't done. */
  #convert({ operands, start, end }: RawContentOp, rest: string): boolean {
    if (!this.converter) return false;
    const colours = operands.slice(0, 3).map(Number);
    // A pattern name follows the three colours as a fourth operand: `0.2 0.4 0.6 /P1 scn` arrives
    // with "/P1 scn" as its rest, and the name is written back after the inks.
    const extra = rest.startsWith("/") ? 1 : 0;
    if (operands.length !== 3 + extra || !colours.every(Number.isFinite)) {
      this.#blocked.add("a colour that cannot be read");
      return false;
    }
    const [red, green, blue] = colours.map((colour) => Math.min(1, Math.max(0, colour)));
    const inks = this.converter.rgbToCmyk(red, green, blue).map(roundedInk);
    // If the converter gives 0, 1, 1, 0 for red, `1 0 0 rg` becomes `0 1 1 0 k`.
    this.#cuts.push({ start, end, text: `${inks.join(" ")} ${rest}` });
    return true;
  }

  #isRgbImage(image: string): boolean {
    // Without the leading "BI" the entries of the picture read as the operands of "ID".
    const [header] = contentOps(image.slice(2), 1);
    const entries = header?.op === "ID" ? header.operands : [];
    // Keys sit at even places, so a value can't be mistaken for a key: in `/W 8 /CS /RGB` the key
    // is found at 2 and the space at 3.
    const at = entries.findIndex((entry, index) => index % 2 === 0 && (entry === "/CS" || entry === "/ColorSpace"));
    const space = at < 0 ? "" : (entries[at + 1] ?? "");
    if (/\/(?:Device|Cal)?RGB\b/.test(space)) return true;
    // A named palette doesn't count, because its class is "palette" and its entries are converted
    // where it is defined.
    return this.#classOf(space) === "rgb";
  }
}
