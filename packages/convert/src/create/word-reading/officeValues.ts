import { localName, type XmlElement } from "@quorvel/core/guardedXml";
import type { Rgb } from "@quorvel/editing/pages/output/pageDrawing";
import { attributeNamed, childrenNamed } from "../source-files/packageXml";

/** 20 inches: no page or distance of Word is longer. */
export const MAX_TWIPS = 28_800;

export function officeChild(element: XmlElement | null | undefined, name: string): XmlElement | null {
  return (element && childrenNamed(element, name)[0]) ?? null;
}

export function officeAttribute(element: XmlElement | null | undefined, name = "val"): string | null {
  return element ? attributeNamed(element, name) : null;
}

/** Null without a number. */
export function officeNumber(element: XmlElement | null | undefined, name = "val"): number | null {
  const text = officeAttribute(element, name)?.trim();
  const value = text ? Number(text) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}

/** Twentieths of a point as points; null outside these limits. */
export function twipsOf(element: XmlElement | null | undefined, name: string, least = 0, most = MAX_TWIPS) {
  const value = officeNumber(element, name);
  return value !== null && value >= least && value <= most ? value / 20 : null;
}

/** Twips where the measure is one: tables may also tell widths in percents, or leave them to the program. */
export function officeWidth(element: XmlElement | null, most = MAX_TWIPS): number | null {
  const type = officeAttribute(element, "type");
  return type === null || type === "dxa" ? twipsOf(element, "w", 0, most) : null;
}

/** Undefined when the element isn't there, so that it overrides nothing. */
export function switchOf(parent: XmlElement | null | undefined, name: string): boolean | undefined {
  const element = officeChild(parent, name);
  return element ? !["0", "false", "off"].includes(officeAttribute(element) ?? "") : undefined;
}

export function isColour(text: string | null | undefined): text is string {
  return /^[\da-f]{6}$/i.test(text ?? "");
}

export function rgbOf(text: string | null | undefined): Rgb | undefined {
  if (!isColour(text)) return undefined;
  const value = Number.parseInt(text, 16);
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255];
}

/** The values of all, the later ones first; what is undefined overrides nothing. */
export function merged<Values extends object>(...all: readonly Values[]): Values {
  const result: Record<string, unknown> = {};
  for (const values of all) {
    for (const [name, value] of Object.entries(values)) if (value !== undefined) result[name] = value;
  }
  return result as Values;
}

/** What only stands around text, and has none of its own. */
const WRAPPERS: ReadonlySet<string> = new Set(["sdt", "sdtcontent", "customxml", "smarttag", "ins", "moveto"]);

/** The elements of these names, also those that content controls and tracked changes hold. */
export function* contentNamed(parent: XmlElement, ...names: readonly string[]): Generator<XmlElement> {
  const pending = parent.children.toReversed();
  for (let node = pending.pop(); node !== undefined; node = pending.pop()) {
    if (typeof node === "string") continue;
    const name = localName(node.name);
    if (names.includes(name)) yield node;
    else if (WRAPPERS.has(name)) for (const child of node.children.toReversed()) pending.push(child);
  }
}
