/** The elements that are read into markups of their own kind; an arc is written as ink. */
export const XFDF_ELEMENTS = [
  "line",
  "polyline",
  "polygon",
  "square",
  "circle",
  "ink",
  "freetext",
  "text",
  "stamp",
  "caret",
  "highlight",
  "underline",
  "strikeout",
  "squiggly",
  "redact",
] as const;

/**
 * Derived from the list above, so a name added there widens this type and what the reader's name
 * check lets through.
 */
export type XfdfElementName = (typeof XFDF_ELEMENTS)[number];
/**
 * No element is called arc, so it stands apart from the names: the reader first matches the
 * element's name and only then decides that it is an arc.
 */
export type ModelledType = XfdfElementName | "arc";

// What the record takes over, by lower-case names; everything else travels along as extras.

export const XFDF_COMMON_ATTRIBUTES: readonly string[] = [
  "page",
  "rect",
  "color",
  "flags",
  "name",
  "title",
  "subject",
  "date",
  "creationdate",
  "inreplyto",
  "replytype",
  "opacity",
  "width",
  "interior-color",
  "style",
  "dashes",
  "intensity",
  "it",
  "rotation",
  "fringe",
];

/**
 * Kinds without an entry, such as square, ink or arc, have no attributes of their own here. Both
 * spellings of the leader offset are listed.
 */
export const XFDF_TYPE_ATTRIBUTES: { readonly [type in ModelledType]?: readonly string[] } = {
  line: [
    "start",
    "end",
    "head",
    "tail",
    "leaderlength",
    "leaderextend",
    "leader-offset",
    "leaderoffset",
    "caption",
    "caption-style",
    "caption-offset-h",
    "caption-offset-v",
  ],
  polyline: ["head", "tail"],
  freetext: ["justification", "callout", "head", "textcolor", "fontsize"],
  text: ["icon", "state", "statemodel"],
  stamp: ["icon"],
  caret: ["symbol"],
  highlight: ["coords"],
  underline: ["coords"],
  strikeout: ["coords"],
  squiggly: ["coords"],
  redact: ["coords", "overlay-text", "overlay-text-repeat", "justification"],
};

/**
 * Child elements by kind, in lower case like the attributes. An arc lists both vertices and
 * inklist; highlight, text and caret have no entry.
 */
export const XFDF_TYPE_CHILDREN: { readonly [type in ModelledType]?: readonly string[] } = {
  line: ["measure"],
  polyline: ["vertices", "measure"],
  polygon: ["vertices", "measure"],
  square: ["measure"],
  circle: ["measure"],
  ink: ["inklist"],
  arc: ["vertices", "inklist", "measure"],
  freetext: ["defaultappearance", "defaultstyle"],
  stamp: ["imagedata"],
  redact: ["defaultappearance"],
};
