import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { attributeOf, localName } from "@quorvel/core/guardedXml";

/**
 * False for markups that stay where they are: those that belong to the page's text, and those that another viewer has
 * pinned, whose word holds for every kind. Whether a person may edit the markup is a question of its own.
 */
export function isMovableMarkup(markup: Annotation): boolean {
  const pinned = pinnedByOtherViewer(markup);
  return pinned === null ? !belongsToText(markup) : !pinned;
}

function belongsToText({ type, intent }: Annotation): boolean {
  if (type === "caret") return intent === "Replace";
  return type === "highlight" || type === "underline" || type === "strikeout" || type === "squiggly";
}

/** Null when that viewer's data, a JSON object in an attribute, says nothing usable. */
function pinnedByOtherViewer({ extras }: Annotation): boolean | null {
  const element = extras?.children.find(({ name }) => localName(name) === "trn-custom-data");
  const text = element && attributeOf(element, "bytes");
  if (!text) return null;
  let data: unknown;
  try {
    data = JSON.parse(text);
  } catch {
    return null;
  }
  const value = (data as { readonly "trn-annot-no-move"?: unknown } | null)?.["trn-annot-no-move"];
  if (value === true || value === "true") return true;
  return value === false || value === "false" ? false : null;
}
