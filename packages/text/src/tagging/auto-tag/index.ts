export { type AutoTagOptions, type AutoTagResult, autoTag, openTaggingHandle, titleInInfo } from "./autoTag";
export {
  type BlockType,
  type ContentRef,
  cleanTagText,
  isContentId,
  TAG_TEXT_LIMIT,
  type TableCell,
  type TagBlock,
  TagsError,
} from "./tagBlock";
export { writeStructureTree } from "./writeStructureTree";
