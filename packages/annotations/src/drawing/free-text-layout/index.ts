export { clampStroke, MAX_FREE_TEXT } from "../borderStyles";
export { anchoredBox, growBoxDown, roomToEdge } from "./boxes";
export * from "./callout";
export * from "./fitting";
export * from "./justify";
export { freeTextLines, lineHeightsOf, type RichSpans, richSpansOf } from "./lines";
export {
  FREE_TEXT_LINE_HEIGHT,
  type FreeTextSize,
  fittedHeight,
  freeTextInset,
  freeTextPadding,
  freeTextSize,
  minPadding,
  sideAllowance,
} from "./size";
