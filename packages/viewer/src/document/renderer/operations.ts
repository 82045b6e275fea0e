/** The renderer's codes of the operations that we look for in its drawing lists. */
export const OPERATION = {
  /** Waits for the objects whose ids are its arguments. */
  dependency: 1,
  /** First argument: pairs of a graphics state parameter's name and its value. */
  setGraphicsState: 9,
  save: 10,
  restore: 11,
  /** Arguments: the six numbers of a matrix. */
  transform: 12,
  /** With both the path that follows cuts off what is drawn after it. */
  clip: 29,
  clipEvenOdd: 30,
  /** First argument: the font's id among the common objects. */
  setFont: 37,
  /** First argument: a list of `GlyphRecord`s and numbers. */
  showText: 44,
  beginMarkedContent: 69,
  /** Arguments: the tag, and the properties of an optional content group. */
  beginMarkedContentWithProperties: 70,
  endMarkedContent: 71,
  /** First argument: the form's matrix, or null. */
  beginForm: 74,
  endForm: 75,
  /** Of content that is painted together, such as what is transparent as a whole. */
  beginGroup: 76,
  endGroup: 77,
  /** Arguments: annotation id, rectangle, two matrices, and whether it draws into a canvas of its own. */
  beginAnnotation: 80,
  endAnnotation: 81,
  /** First argument of both: the picture's object id. */
  paintPicture: 85,
  paintPictureRepeatedly: 88,
  /** First argument of both: a record with the picture itself, or with its object id as `data`. */
  paintStencil: 83,
  paintInlinePicture: 86,
  /** Arguments: one of `PATH_PAINTING`, and a list whose first member is the path: see `PATH_STEP`. */
  constructPath: 91,
} as const;

/** The renderer's codes of the operations that only place text. */
export const TEXT_OPERATION = {
  beginText: 31,
  setCharacterSpacing: 33,
  setWordSpacing: 34,
  /** In percent. */
  setScale: 35,
  setLeading: 36,
  setRenderingMode: 38,
  setRise: 39,
  moveText: 40,
  setLeadingMoveText: 41,
  setTextMatrix: 42,
  nextLine: 43,
  /** Shows a list, as `showText` does. */
  showSpacedText: 45,
  nextLineShowText: 46,
  /** Arguments: word spacing, character spacing and the list. */
  nextLineSetSpacingShowText: 47,
} as const;

/** The renderer's codes of the operations that say how lines and areas look. */
export const LINE_OPERATION = {
  setWidth: 2,
  /** First argument: the lengths of dashes and gaps. */
  setDash: 6,
  /** First argument of both: the colour as "#rrggbb". */
  setStrokeColour: 58,
  setFillColour: 59,
} as const;

/** How `constructPath` paints a path; its other codes paint nothing. */
export const PATH_PAINTING = {
  stroke: 20,
  closeAndStroke: 21,
  fill: 22,
  fillEvenOdd: 23,
  fillAndStroke: 24,
  fillEvenOddAndStroke: 25,
  closeFillAndStroke: 26,
  closeFillEvenOddAndStroke: 27,
} as const;

/** A path is a flat list of numbers: each of these codes with its coordinates. */
export const PATH_STEP = { move: 0, line: 1, curve: 2, quadratic: 3, close: 4 } as const;

/** Picture ids that begin so live among the objects common to all pages. */
export const COMMON_OBJECT_PREFIX = "g_";
