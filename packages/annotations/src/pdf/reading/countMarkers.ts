import { attributeOf, localName, makeJsonElement, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { cleanCountStyle } from "../../model/data-records/countStyle";
import { TAKEOFF_KEYS } from "../../model/dataKeys";
import { parseJsonObject } from "../../model/kept-extras/jsonObject";
import { PRIVATE_CHILD } from "../../xfdf/elements/privateData";
import { nameEntry } from "../page-measures/readEntries";
import { numbersIn, textIn } from "./entryValues";
import type { MarkupEntry } from "./markupEntries";

const DEFAULT_GROUP = "Count";
const COUNT_STYLE = cleanCountStyle({ shape: "check", size: 14, label: "", numbered: false });

/** Another viewer's note that counts an item. */
export function isForeignCount({ annotation }: MarkupEntry): boolean {
  const text = nameEntry(annotation, "Subtype") === "Text" ? textIn(annotation, "TrnCustomData") : null;
  if (!text) return false;
  try {
    const value = parseJsonObject(text)["trn-is-count"];
    return value === true || value === "true";
  } catch {
    return false; // no custom data that could say so
  }
}

/** That viewer tells what is counted by colour: markers of one colour become one group, joined page by page. */
export class ForeignCounts {
  /** The groups by colour. */
  readonly #groups = new Map<string, string>();
  readonly #taken = new Set<string>();
  /** By name, where to go on counting. */
  readonly #lastNumbers = new Map<string, number>();
  /** The first marker of each group on each page. */
  readonly #parents = new Map<string, string>();

  /** The element of a marker as a member of its group. */
  grouped(element: XmlElement, { annotation, page, id }: MarkupEntry): XmlElement {
    const colour = numbersIn(annotation, "C")
      .map((part) => part.toFixed(3))
      .join(",");
    const group = this.#groups.get(colour) ?? this.#newName(attributeOf(element, "subject"));
    this.#groups.set(colour, group);
    const data = { v: 1, count: { group }, data: { [TAKEOFF_KEYS.countStyle]: COUNT_STYLE } };
    const children = element.children.filter(
      (child) => typeof child === "string" || localName(child.name) !== PRIVATE_CHILD,
    );
    const marker = withAttribute(
      { ...element, children: [...children, makeJsonElement(PRIVATE_CHILD, data)] },
      "subject",
      group,
    );
    const place = `${page} ${group}`;
    const parent = this.#parents.get(place);
    if (parent === undefined) {
      this.#parents.set(place, id);
      return marker;
    }
    return withAttribute(withAttribute(marker, "inreplyto", parent), "replyType", "group");
  }

  #newName(subject: string | null): string {
    const name = subject && subject !== "Note" ? subject : DEFAULT_GROUP;
    for (let number = this.#lastNumbers.get(name) ?? 1; ; number++) {
      const numbered = number === 1 ? name : `${name} ${number}`;
      if (this.#taken.has(numbered)) continue;
      this.#taken.add(numbered);
      this.#lastNumbers.set(name, number);
      return numbered;
    }
  }
}
