import { localName, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import type { XfdfWarning } from "./readerOptions";

/** An element as it is being read. */
export class SourceElement {
  /** Without a prefix, in lower case. */
  readonly name: string;

  constructor(
    readonly element: XmlElement,
    readonly warn: (warning: Omit<XfdfWarning, "elementName">) => void,
  ) {
    this.name = localName(element.name);
  }

  /** What `attributeOf` gives, but quicker: each element is asked for some thirty attributes, and most are missing. */
  attribute(name: string): string | null {
    const { attributes } = this.element;
    for (const attribute of attributes) if (attribute.name === name) return attribute.value;
    const lower = name.toLowerCase();
    for (const attribute of attributes) {
      if (attribute.name.length === lower.length && attribute.name.toLowerCase() === lower) return attribute.value;
    }
    return null;
  }

  child(name: string): XmlElement | null {
    for (const child of this.element.children) {
      if (typeof child !== "string" && localName(child.name) === name) return child;
    }
    return null;
  }

  childText(name: string): string | null {
    const child = this.child(name);
    return child && textOf(child).trim();
  }
}
