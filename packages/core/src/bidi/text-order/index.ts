export { type BidiClass, bidiClassOf } from "./bidiClass";
export { hasRtlText, strongDirectionOf, textDirection } from "./direction";
export { type BidiLevelOptions, bidiLevels } from "./levels";
export { mirrorChar, mirrorText } from "./mirror";
export { visualOrder, visualRunOrder } from "./order";
