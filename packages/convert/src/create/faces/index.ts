export { BLACK, CreatedPage, type Rgb, type Stroke } from "./createdPage";
export {
  buildFaceSet,
  type CreateOptions,
  type Face,
  type FaceSet,
  type FaceStyle,
  type FontWish,
  familyOf,
  shownText,
} from "./faceSet";
