/*
 * Turns the bytes or text of a tool set file into a BtxToolSet and refuses input beyond its
 * limits. readBtx checks the size and counts the tags before it parses, then hands the root
 * element to a BtxReader made for this one file. The reader walks from the set down to its tools
 * and their parts, and takes compressed values from one shared byte budget. Unreadable numbers and
 * flags fall back to defaults, while bad XML, bad zlib data and exceeded limits end in a BtxError.
 * Unknown elements of a set or tool are kept as XML text for writeBtx.
 */
import { newId } from "@quorvel/annotations/model/markupRecord";
import {
  attributeOf,
  childElements,
  parseXml,
  serializeXml,
  textOf,
  type XmlElement,
  XmlError,
} from "@quorvel/core/guardedXml";
import { latin1Text, utf8OrLatin1 } from "@quorvel/pdf/objects/syntax/text";
import {
  BTX_FIT_NAMES,
  BTX_NUMBER_STYLES,
  type BtxAction,
  type BtxChild,
  BtxError,
  type BtxItem,
  type BtxNumberStyle,
  type BtxResource,
  type BtxSequence,
  type BtxToolSet,
} from "./btxToolSet";
import { readZlibValue } from "./zlibValues";

export interface BtxLimits {
  /** In bytes, or in characters of a text. */
  readonly maxFileBytes: number;
  readonly maxItems: number;
  /** In one tool, like the resources. */
  readonly maxChildren: number;
  readonly maxResources: number;
  /** In one plain text. */
  readonly maxStringChars: number;
  /** Of one compressed value, and of all of them together. */
  readonly maxBlobBytes: number;
  readonly maxTotalInflatedBytes: number;
  readonly maxDepth: number;
  /**
   * Checked by counting opening angle brackets, two for each element, so comments and the XML
   * declaration use up some of the allowance too.
   */
  readonly maxElements: number;
}

const LIMITS: BtxLimits = {
  maxFileBytes: 104_857_600,
  maxItems: 1000,
  maxChildren: 256,
  maxResources: 1024,
  maxStringChars: 65_536,
  maxBlobBytes: 16_777_216,
  maxTotalInflatedBytes: 268_435_456,
  maxDepth: 32,
  maxElements: 1_000_000,
};

export const ROOT_NAME = "BluebeamRevuToolSet";
const MAX_FIT_PARAMETERS = 4;

/** Gives exactly one tool set. Throws `BtxError`. */
export function readBtx(file: Uint8Array | string, limits: Partial<BtxLimits> = {}): readonly BtxToolSet[] {
  const allowed = { ...LIMITS, ...limits };
  if (file.length > allowed.maxFileBytes) throw new BtxError(`file is larger than ${allowed.maxFileBytes} bytes`);
  // The decoder drops a UTF-8 byte order mark, and puts U+FFFD for bytes that aren't UTF-8 instead
  // of throwing.
  const text = typeof file === "string" ? file : new TextDecoder().decode(file);
  if (!hasFewerMarks(text, 2 * allowed.maxElements)) {
    throw new BtxError(`file has more than ${allowed.maxElements} elements`);
  }
  const root = rootOf(text, allowed.maxDepth);
  if (root.name !== ROOT_NAME) throw new BtxError(`not a tool set file: root element is <${root.name}>`);
  return [new BtxReader(allowed).toolSet(root)];
}

/** An element has up to two tags. Each costs far more memory than its text, so they are counted first. */
function hasFewerMarks(text: string, most: number): boolean {
  let count = 0;
  // Stops one find past the allowance, so a text full of tags isn't searched to its end: with most
  // = 4 the fifth find ends the loop and the result is false.
  for (let at = text.indexOf("<"); at >= 0 && count <= most; at = text.indexOf("<", at + 1)) count++;
  return count <= most;
}

function rootOf(text: string, maxDepth: number): XmlElement {
  try {
    return parseXml(text, { maxDepth });
  } catch (error) {
    // Malformed XML reaches the caller as a BtxError like other bad input; an error of another
    // kind passes through unchanged.
    throw error instanceof XmlError ? new BtxError(error.message) : error;
  }
}

/** Reads the elements of one file, within its limits. */
class BtxReader {
  /**
   * What is left of maxTotalInflatedBytes. Only blob lowers it, and it never rises again, so a
   * reader serves one file.
   */
  private inflatedBytesLeft: number;

  constructor(private readonly limits: BtxLimits) {
    this.inflatedBytesLeft = limits.maxTotalInflatedBytes;
  }

  toolSet(root: XmlElement): BtxToolSet {
    const items: BtxItem[] = [];
    const unknown: string[] = [];
    let set = { id: null as string | null, title: "", baselineScale: null as string | null };
    let doScale: boolean | null = null;
    for (const element of childElements(root)) {
      switch (element.name) {
        case "Title":
          set = { ...set, title: utf8OrLatin1(this.blob(element)) };
          break;
        case "ToolChestItem":
          if (items.length === this.limits.maxItems) {
            throw new BtxError(`tool set has more than ${this.limits.maxItems} tools`);
          }
          items.push(this.item(element));
          break;
        case "CloudId":
          set = { ...set, id: this.text(element).trim() || null };
          break;
        case "BaselineScale":
          set = { ...set, baselineScale: this.text(element) || null };
          break;
        case "DoScale":
          // Three states: a missing or blank element gives null, "True" gives true, and other text
          // such as "False" gives false.
          doScale = this.text(element).trim() === "" ? null : this.boolean(element);
          break;
        default:
          unknown.push(serializeXml(element));
      }
    }
    return { ...set, version: versionOf(root), doScale, items, unknown };
  }

  private item(element: XmlElement): BtxItem {
    const resources: BtxResource[] = [];
    const children: BtxChild[] = [];
    const unknown: string[] = [];
    let name = "";
    let mode: BtxItem["mode"] = "drawing";
    let scale: number | null = null;
    let sequence: BtxSequence | null = null;
    let action: BtxAction | null = null;
    // Takes the parts that only a tool has. markup goes over the same children again for those
    // that a tool shares with its child markups.
    for (const part of childElements(element)) {
      switch (part.name) {
        case "Name":
          name = this.text(part);
          break;
        case "Mode":
          mode = this.text(part).trim().toLowerCase() === "properties" ? "properties" : "drawing";
          break;
        case "Scale":
          // Null means that there is no Scale element; one that is there but unreadable counts as
          // 1.
          scale = this.number(part, 1);
          break;
        case "Resources":
          if (resources.length === this.limits.maxResources) {
            throw new BtxError(`a tool has more than ${this.limits.maxResources} resources`);
          }
          resources.push(this.resource(part));
          break;
        case "Child":
          if (children.length === this.limits.maxChildren) {
            throw new BtxError(`a tool has more than ${this.limits.maxChildren} child markups`);
          }
          children.push(this.markup(part));
          break;
        case "Sequence":
          sequence = this.sequence(part);
          break;
        case "Action":
          action = this.action(part);
          break;
        default:
          // markup reads the parts in MARKUP_PARTS. If they counted as unknown too, writeBtx would
          // write them twice.
          if (!MARKUP_PARTS.has(part.name)) unknown.push(serializeXml(part));
      }
    }
    return {
      ...{ id: newId(), name, ...this.markup(element), version: versionOf(element), mode, scale },
      ...{ children, resources, sequence, action, unknown },
    };
  }

  /** What a tool and each markup that belongs to it have in common. */
  private markup(element: XmlElement): BtxChild {
    let type = "";
    let raw = "";
    let x = 0;
    let y = 0;
    let index = 0;
    for (const part of childElements(element)) {
      if (part.name === "Type") type = this.text(part);
      else if (part.name === "Raw") raw = latin1Text(this.blob(part));
      else if (part.name === "X") x = this.number(part);
      else if (part.name === "Y") y = this.number(part);
      else if (part.name === "Index") index = this.integer(part);
    }
    return { type, raw, x, y, index };
  }

  private resource(element: XmlElement): BtxResource {
    const parts = partsOf(element);
    const data = parts.get("Data");
    return { id: this.resourceId(parts.get("ID")), data: data ? this.blob(data) : new Uint8Array() };
  }

  /** Some programs write it plainly, others as zlib data. */
  private resourceId(element: XmlElement | undefined): string {
    const text = element ? textOf(element).trim() : "";
    // A zlib stream usually starts with the byte 0x78, and whole bytes need an even number of
    // digits. So "789C4B" is taken as data, while "789" and "Font78" are plain ids.
    const isBlob = text.startsWith("78") && text.length % 2 === 0 && /^[\da-f]+$/i.test(text);
    return isBlob ? utf8OrLatin1(this.blob(element!)) : this.text(element).trim();
  }

  private sequence(element: XmlElement): BtxSequence {
    const parts = partsOf(element);
    const text = (name: string) => this.text(parts.get(name));
    const styleName = text("Style").trim();
    const styles = Object.keys(BTX_NUMBER_STYLES) as BtxNumberStyle[];
    // Missing parts aren't treated alike: Enabled becomes false, Renumber true, Start and
    // Increment 1, and an unknown Style "none". A blank ID stays an empty text, while a missing
    // one is null.
    return {
      enabled: this.boolean(parts.get("Enabled")),
      style: styles.find((style) => BTX_NUMBER_STYLES[style] === styleName) ?? "none",
      start: this.integer(parts.get("Start"), 1),
      step: this.integer(parts.get("Increment"), 1),
      reset: text("ResetMode") === "Document" ? "document" : "page",
      renumber: parts.has("Renumber") ? this.boolean(parts.get("Renumber")) : true,
      id: parts.has("ID") ? text("ID") : null,
      prefix: text("Prefix"),
      suffix: text("Suffix"),
    };
  }

  private action(element: XmlElement): BtxAction {
    const parts = partsOf(element);
    const text = (name: string) => this.text(parts.get(name));
    const common = { enabled: this.boolean(parts.get("Enabled")), id: parts.has("ID") ? text("ID") : null };
    const target = { path: text("Path"), relative: this.boolean(parts.get("Relative")) };
    switch (text("Type").trim()) {
      case "GoToR": {
        // partsOf keeps just the last of several Param elements, so they come from the children,
        // in file order. Those past the fourth are dropped, and an unreadable one becomes 0 so
        // that the others keep their places.
        const params = childElements(element).filter(({ name }) => name === "Param");
        const fit = {
          name: BTX_FIT_NAMES.find((name) => name === text("Destination").trim()) ?? "Fit",
          params: params.slice(0, MAX_FIT_PARAMETERS).map((part) => this.number(part)),
        };
        return { kind: "goto-file", ...common, ...target, page: this.integer(parts.get("Page")), fit };
      }
      case "Launch":
        return { kind: "launch", ...common, ...target };
      default:
        // A missing or unfamiliar Type ends up here as well, with an empty uri if the element has
        // none.
        return { kind: "uri", ...common, uri: text("URI"), dms: parts.has("DMS") ? text("DMS") : null };
    }
  }

  private text(element: XmlElement | undefined): string {
    if (!element) return "";
    const text = textOf(element);
    if (text.length > this.limits.maxStringChars) {
      throw new BtxError(`<${element.name}> is longer than ${this.limits.maxStringChars} characters`);
    }
    // Just a blank text is emptied. Another keeps its outer spaces, which can matter in a prefix
    // such as "No. ", so a caller that wants them gone trims the text itself.
    return text.trim() === "" ? "" : text;
  }

  private number(element: XmlElement | undefined, fallback = 0): number {
    return leadingNumber(this.text(element)) ?? fallback;
  }

  private integer(element: XmlElement | undefined, fallback = 0): number {
    // Takes the leading digits alone: "3.9" gives 3 and "1e3" gives 1. The text "0" isn't empty,
    // so a zero counts and doesn't become the fallback.
    const [digits] = /^[+-]?\d+/.exec(this.text(element).trim()) ?? [];
    return digits && Number.isFinite(Number(digits)) ? Number(digits) : fallback;
  }

  private boolean(element: XmlElement | undefined): boolean {
    return /^(?:1|true|t|yes|y)$/i.test(this.text(element).trim());
  }

  private blob(element: XmlElement): Uint8Array {
    // The smaller limit holds. By default a value may have 16 MiB until less than that is left of
    // the 256 MiB, which sixteen full values use up.
    const limit = Math.min(this.limits.maxBlobBytes, this.inflatedBytesLeft);
    const bytes = readZlibValue(textOf(element), limit);
    // The real size is charged, not the limit. An empty value costs nothing and passes even when
    // nothing is left.
    this.inflatedBytesLeft -= bytes.length;
    return bytes;
  }
}

const MARKUP_PARTS: ReadonlySet<string> = new Set(["Type", "Raw", "X", "Y", "Index"]);

/** By name; of several with one name the last counts. */
function partsOf(element: XmlElement): ReadonlyMap<string, XmlElement> {
  return new Map(childElements(element).map((part) => [part.name, part]));
}

function versionOf(element: XmlElement): number {
  return leadingNumber(attributeOf(element, "Version") ?? "") ?? 1;
}

/** Null for a text that doesn't begin with a number. */
function leadingNumber(text: string): number | null {
  // Text after the number is ignored: "12.5 pt" gives 12.5 and ".5" gives 0.5. "1e999" matches but
  // is infinite, so it gives null just as "abc" does.
  const [digits] = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?/i.exec(text.trim()) ?? [];
  return digits && Number.isFinite(Number(digits)) ? Number(digits) : null;
}
