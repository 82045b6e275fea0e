export { type BlockFit, checkTextBlockFit } from "./blockFit";
export { findTextObject, listTextBlocks } from "./listTextBlocks";
export {
  type BlockEdit,
  blockWrapWidth,
  isVerticalBlock,
  type TextBlock,
  type VerticalBox,
} from "./textBlock";
