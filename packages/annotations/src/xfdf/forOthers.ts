import {
  attributeOf,
  childNamed,
  localName,
  makeElement,
  parseXml,
  serializeXml,
  type XmlElement,
} from "@quorvel/core/guardedXml";

/** By the ids of markups. */
export interface ToldToOthers {
  /** The text of a measurement with the comment on it. */
  readonly words: ReadonlyMap<string, string>;
  /** The picture of a stamp as XFDF spells it out. */
  readonly looks: ReadonlyMap<string, string>;
}

/** An XFDF text of this program with what only its own elements tell, in those that other programs read. */
export function xfdfForOthers(xfdf: string, { words, looks }: ToldToOthers): string {
  if (words.size + looks.size === 0) return xfdf;
  const told = (markup: XmlElement): XmlElement => {
    const id = attributeOf(markup, "name") ?? "";
    return withText(withText(markup, "contents", words.get(id)), "appearance", looks.get(id));
  };
  const lists = (root: XmlElement) =>
    mapped(root, (list) => (localName(list.name) === "annots" ? mapped(list, told) : list));
  return serializeXml(lists(parseXml(xfdf, { keepsLayout: true })), { declaration: true });
}

function withText(element: XmlElement, name: string, text: string | undefined): XmlElement {
  if (text === undefined) return element;
  const child = makeElement(name, [], [text]);
  const former = childNamed(element, name);
  if (!former) return { ...element, children: [...element.children, child] };
  return { ...element, children: element.children.map((other) => (other === former ? child : other)) };
}

function mapped(parent: XmlElement, change: (child: XmlElement) => XmlElement): XmlElement {
  return { ...parent, children: parent.children.map((child) => (typeof child === "string" ? child : change(child))) };
}
