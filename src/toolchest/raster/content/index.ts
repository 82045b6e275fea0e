export {
  chargePictureBytes,
  checkRasterBudget,
  currentRasterBudget,
  makeRasterBudget,
  type RasterBudget,
  withRasterBudget,
} from "./budget";
export { RasterCanvas, WorkMeter } from "./canvas";
export { RasterContext } from "./context";
export { boxOf, ownMatrix } from "./graphicsState";
export { rasteriseAppearance } from "./rasteriseAppearance";
