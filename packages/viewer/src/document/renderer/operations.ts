/** The renderer's codes of the operations that we look for in its drawing lists. */
export const OPERATION = {
  /** Waits for the objects whose ids are its arguments. */
  dependency: 1,
  /** First argument: the font's id among the common objects. */
  setFont: 37,
  /** First argument: a list of `GlyphRecord`s and numbers. */
  showText: 44,
  /** Arguments: annotation id, rectangle, two matrices, and whether it draws into a canvas of its own. */
  beginAnnotation: 80,
  endAnnotation: 81,
  /** First argument of both: the picture's object id. */
  paintPicture: 85,
  paintPictureRepeatedly: 88,
} as const;

/** Picture ids that begin so live among the objects common to all pages. */
export const COMMON_OBJECT_PREFIX = "g_";
