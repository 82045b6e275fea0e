/*
 * Decides what an annotation element holds that the markup record doesn't cover, so that it
 * survives being written again. A table built once at load lists the names that are read for each
 * type, and what isn't listed there is kept as it stands. A few listed names are kept too, when
 * reading them left nothing in the record. Texts of the rectangle and the dates travel beside the
 * value read from them.
 */
import { localName, type XmlAttribute, type XmlElement, type XmlNode } from "@quorvel/core/guardedXml";
import { withoutEmptiness } from "../../model/data-records/hatchSettings";
import type { Annotation, MarkupExtras } from "../../model/markupRecord";
import { rectText } from "../elements/attributeTexts";
import { PRIVATE_CHILD } from "../elements/privateData";
import { borderStyleName } from "./border";
import type { SourceElement } from "./sourceElement";
import {
  type ModelledType,
  XFDF_COMMON_ATTRIBUTES,
  XFDF_ELEMENTS,
  XFDF_TYPE_ATTRIBUTES,
  XFDF_TYPE_CHILDREN,
} from "./vocabulary";

const CONTENT_CHILDREN = [PRIVATE_CHILD, "contents", "contents-richtext"];

/** Shared, since most markups have nothing of the kind. */
const NONE: readonly never[] = Object.freeze([]);
const SOLID_STYLES = new Set(["", "solid"]);

/**
 * The lookup in readExtras counts on an entry for the type it is given, so a new modelled type
 * needs one here.
 */
const READ_NAMES: ReadonlyMap<string, { readonly attributes: Set<string>; readonly children: Set<string> }> = new Map(
  [...XFDF_ELEMENTS, "arc" as const].map((type) => [
    type,
    {
      attributes: new Set([...XFDF_COMMON_ATTRIBUTES, ...(XFDF_TYPE_ATTRIBUTES[type] ?? [])]),
      children: new Set([...CONTENT_CHILDREN, ...(XFDF_TYPE_CHILDREN[type] ?? [])]),
    },
  ]),
);

/** A date attribute and the time that it gave. */
export interface ReadDate {
  readonly text: string;
  readonly value: number;
}

export interface ReadDates {
  readonly date: ReadDate | null;
  readonly creationdate: ReadDate | null;
}

/** What the markup's element holds beyond the record, to be written back with it. */
export function readExtras(
  source: SourceElement,
  type: ModelledType,
  markup: Annotation,
  dates: ReadDates,
  keepsRect: boolean,
): MarkupExtras | null {
  const read = READ_NAMES.get(type)!;
  // A style such as "groove" that ended up as solid in the record would be lost, so its attribute
  // is kept although "style" is a name that is read.
  const keepsStyle = markup.border.style === "solid" && !SOLID_STYLES.has(borderStyleName(source));
  // Names are compared in lower case, but the attribute is kept in its own spelling.
  const isKeptAttribute = ({ name }: XmlAttribute) => {
    const lower = name.toLowerCase();
    return !read.attributes.has(lower) || (keepsStyle && lower === "style");
  };
  const isKeptChild = (node: XmlNode): node is XmlElement => {
    if (typeof node === "string") return false;
    const name = localName(node.name);
    // A measure or picture that gave the record nothing is kept as a child; once it was read, the
    // record stands for it. Markups without an image field fall through to the table.
    const isUnread = name === "measure" ? !markup.measure : name === "imagedata" && "image" in markup && !markup.image;
    return isUnread || !read.children.has(name);
  };
  const { attributes, children } = source.element;
  const raw: { -readonly [name in keyof MarkupExtras["raw"]]: MarkupExtras["raw"][name] } = {};
  // The caller may set keepsRect only when the element has a rect attribute, as the assertion
  // skips the null check.
  if (keepsRect) raw.rect = { text: source.attribute("rect")!, value: rectText(markup.rect) };
  if (dates.date) raw.date = rawDate(dates.date);
  if (dates.creationdate) raw.creationdate = rawDate(dates.creationdate);
  // Testing with some() first lets markups with nothing to keep share one frozen array.
  return withoutEmptiness({
    attributes: attributes.some(isKeptAttribute) ? attributes.filter(isKeptAttribute) : NONE,
    children: children.some(isKeptChild) ? children.filter(isKeptChild) : NONE,
    raw,
  });
}

/**
 * Both halves are strings: "D:2024" is paired with "1704067200000".
 */
function rawDate({ text, value }: ReadDate): { readonly text: string; readonly value: string } {
  return { text, value: String(value) };
}
