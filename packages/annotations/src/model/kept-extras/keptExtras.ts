/*
 * Decides after an edit which attributes and children of other programs a markup keeps. An
 * attribute stays as it is or goes, while custom data and popups can also be updated. When nothing
 * changed, the very same extras come back, so an edit without effect on them makes no new object.
 */
import { localName, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { isHatchAttribute, withoutEmptiness } from "../data-records/hatchSettings";
import type { Annotation, MarkupExtras } from "../markupRecord";
import { CUSTOM_DATA_CHILD, refreshCustomData } from "./customData";

/** What other programs keep on a markup, brought up to date after an edit; stale state is dropped. */
export function refreshKeptExtras(
  extras: MarkupExtras | null,
  before: Annotation,
  after: Annotation,
): MarkupExtras | null {
  if (!extras || extras.attributes.length + extras.children.length === 0) return extras;
  let changed: boolean | undefined;
  const isChanged = () => {
    // Serialising both markups is put off until an extra needs the answer, and is then done once,
    // as `??=` keeps a false too.
    changed ??= comparedText(before) !== comparedText(after);
    return changed;
  };

  const attributes = extras.attributes.filter(({ name }) => staysAfterEdits(name) || !isChanged());
  const children = extras.children.flatMap((child) => refreshChild(child, before, after, isChanged) ?? []);
  const same =
    attributes.length === extras.attributes.length &&
    children.length === extras.children.length &&
    children.every((child, index) => child === extras.children[index]);
  return same ? extras : withoutEmptiness({ ...extras, attributes, children });
}

function comparedText(markup: Annotation): string {
  // Without these three fields, an edit that changes only the modification date, say, leaves other
  // programs' state in place.
  return JSON.stringify({ ...markup, extras: null, rect: null, modifiedAt: null });
}

/** A kept style is one that the record can't hold, such as "bevelled"; another style of the markup overrides it. */
function staysAfterEdits(name: string): boolean {
  const lower = name.toLowerCase();
  return isHatchAttribute(lower) || lower === "style" || lower === "xmlns" || lower.startsWith("xmlns:");
}

function refreshChild(
  child: XmlElement,
  before: Annotation,
  after: Annotation,
  isChanged: () => boolean,
): XmlElement | null {
  switch (localName(child.name)) {
    case CUSTOM_DATA_CHILD:
      return refreshCustomData(child, before, after);
    case "popup":
      return after.page === before.page ? child : withAttribute(child, "page", String(after.page));
    default:
      // Nothing here can update an unknown child, so it goes as soon as the markup differs.
      return isChanged() ? null : child;
  }
}
