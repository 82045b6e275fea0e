/** The XFDF element of each annotation subtype that becomes a markup. */
export const MARKUP_SUBTYPES = {
  Square: "square",
  Circle: "circle",
  Line: "line",
  PolyLine: "polyline",
  Polygon: "polygon",
  Ink: "ink",
  FreeText: "freetext",
  Text: "text",
  Stamp: "stamp",
  Caret: "caret",
  Highlight: "highlight",
  Underline: "underline",
  StrikeOut: "strikeout",
  Squiggly: "squiggly",
} as const;

export type MarkupSubtype = keyof typeof MARKUP_SUBTYPES;

/**
 * Object.hasOwn keeps inherited names such as "constructor", which a file could give as a subtype,
 * from passing as markups. Null, for a missing subtype, is refused too.
 */
export function isMarkupSubtype(subtype: string | null): subtype is MarkupSubtype {
  return subtype !== null && Object.hasOwn(MARKUP_SUBTYPES, subtype);
}
