import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readXfdfElement } from "@quorvel/annotations/xfdf/documents";
import { attributeOf, escapeXmlValue, parseXml, type XmlElement, xmlOrNull } from "@quorvel/core/guardedXml";

/** Markups in the folder are texts: one XFDF element each. */

const START = /^(<[A-Za-z][\w-]*)([^>]*)/;

/** The element with these attributes first in its start tag; null takes one away. */
export function withAttributes(payload: string, attributes: Readonly<Record<string, string | null>>): string {
  const names = Object.keys(attributes).join("|");
  const first = Object.entries(attributes).map(([name, value]) =>
    value === null ? "" : ` ${name}="${escapeXmlValue(value)}"`,
  );
  const former = new RegExp(`\\s(?:${names})\\s*=\\s*(?:"[^"]*"|'[^']*')`, "g");
  return payload.replace(
    START,
    (_, open: string, rest: string) => `${open}${first.join("")}${rest.replace(former, "")}`,
  );
}

export function withName(payload: string, name: string | null): string {
  return withAttributes(payload, { name });
}

/** An attribute of a line's first tag; null where it has none of that name, or one that is too long. */
export function attributeIn(line: string, name: string, maxLength = 512): string | null {
  const value = new RegExp(`\\s${name}\\s*=\\s*"([^"]*)"`).exec(/^[^>]*/.exec(line)![0])?.[1];
  return value === undefined || value.length > maxLength ? null : unescaped(value);
}

export function unescaped(text: string): string {
  return text
    .replaceAll("&quot;", '"')
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&#10;", "\n")
    .replaceAll("&amp;", "&");
}

/** Null for what is not one whole element of that name attribute. */
export function elementOf(payload: string, id: string): XmlElement | null {
  const element = xmlOrNull(payload);
  return element && attributeOf(element, "name") === id ? element : null;
}

/** Null for a kind of markup that is not known here. */
export function markupIn(payload: string): Annotation | null {
  const markup = readXfdfElement(parseXml(payload));
  return markup?.type === "unknown" ? null : markup;
}
