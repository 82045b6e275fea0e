export { BLACK_RGB, CreatedPage, type PageStroke, type Rgb } from "./createdPage";
export {
  buildFaceSet,
  type CreatedFileOptions,
  type Face,
  type FaceSet,
  type FaceVariant,
  type FontWish,
  familyOf,
  shownText,
} from "./faceSet";
