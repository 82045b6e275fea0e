export { type BroughtOutline, bringOutline } from "./bringing";
export {
  addOutlineItem,
  findOutline,
  flattenOutline,
  indentOutlineItem,
  isWithin,
  moveOutlineItem,
  outdentOutlineItem,
  remapOutline,
  removeOutlineItems,
  shiftOutlineItem,
  updateOutlineItem,
} from "./editing";
export {
  type KeptAction,
  makeOutlineItem,
  type NameUsed,
  type OutlineItem,
  type OutlinePlace,
  type RemotePlace,
} from "./outlineItem";
export { OUTLINE_LIMITS, type OutlineReading, type ReadOutline, readOutline, readOutlineFrom } from "./reading";
export { appendOutline, type OutlineWritingOptions, writeOutline, writeOutlineTo } from "./writing";
