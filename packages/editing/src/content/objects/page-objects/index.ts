export { listPageObjects, type OpenPage, openPageObjects } from "./listPageObjects";
export { fillColourOf, pictureObjectRecord, textObjectRecord } from "./objectRecords";
export type { PageObject, PathObject, PictureObject, TextObject, TileInfo } from "./pageObject";
export {
  findObject,
  itemAt,
  type PageState,
  type ReadOptions,
  readPageState,
  takePageState,
  writePageState,
} from "./pageState";
