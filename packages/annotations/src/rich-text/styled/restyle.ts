import {
  escapeXmlText,
  localName,
  serializeXml,
  type XmlAttribute,
  type XmlElement,
  type XmlNode,
} from "@quorvel/core/guardedXml";
import { STYLE_OF_TAG } from "../css";
import { MAX_LEVEL, readBody } from "./body";

/** The sides of a free text's own font that a change touches. */
export interface FontChanges {
  readonly weight: boolean;
  readonly slant: boolean;
  /** Underline or strikeout. */
  readonly decoration: boolean;
  readonly colour: boolean;
}

const PROPERTIES: { readonly [side in keyof FontChanges]: readonly string[] } = {
  weight: ["font-weight"],
  slant: ["font-style"],
  decoration: ["text-decoration", "text-decoration-line"],
  colour: ["color"],
};
const SIDE_OF_STYLE = { bold: "weight", italic: "slant", underline: "decoration", strikeout: "decoration" } as const;

/**
 * The body without what would hide a change of the free text's own font; null when it can't be read.
 * The body element keeps its style: reading takes no notice of it.
 */
export function restyleRichText(body: string | null, changes: FontChanges): string | null {
  const sides = (Object.keys(PROPERTIES) as (keyof FontChanges)[]).filter((side) => changes[side]);
  if (!body || sides.length === 0) return body;
  const root = readBody(body);
  if (!root) return null;
  const removed = new Set(sides.flatMap((side) => PROPERTIES[side]));

  const restyle = (node: XmlNode, level: number): XmlNode => {
    if (typeof node === "string") return node;
    const name = localName(node.name);
    const tagStyle = STYLE_OF_TAG.get(name);
    const isBody = level === 1 && name === "body";
    return {
      name: tagStyle && changes[SIDE_OF_STYLE[tagStyle]] ? "span" : node.name,
      attributes: isBody ? node.attributes : withoutDeclarations(node, removed),
      children: level > MAX_LEVEL ? [] : node.children.map((child) => restyle(child, level + 1)),
    };
  };

  return root.children
    .map((child) => restyle(child, 1))
    .map((node) => (typeof node === "string" ? escapeXmlText(node) : serializeXml(node)))
    .join("");
}

function withoutDeclarations({ attributes }: XmlElement, removed: ReadonlySet<string>): XmlAttribute[] {
  return attributes.flatMap((attribute) => {
    if (attribute.name.toLowerCase() !== "style") return [attribute];
    const kept = attribute.value.split(";").filter((declaration) => {
      const property = declaration.split(":", 1)[0].trim().toLowerCase();
      return declaration.trim() !== "" && !removed.has(property);
    });
    return kept.length > 0 ? [{ name: attribute.name, value: kept.join(";") }] : [];
  });
}
