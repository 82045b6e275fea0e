export { type LightenedOps, type LightenLimits, lightenOps } from "./lightenOps";
export {
  type LightCopy,
  type LightCopyOptions,
  type LightCopyReport,
  lightenVectorContent,
} from "./lightenVectorContent";
