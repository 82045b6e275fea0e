export { prepareSpaces, type SpaceItem } from "./prepareSpaces";
export { type ReadSpaces, readSpaces } from "./readSpaces";
export { nextNumber, spaceOf, withSpace } from "./spaceRecord";
export { scaleInfoOf, spaceAreaText, spaceLabelText, spaceLengthText, spaceQuantityRows } from "./spaceTexts";
export type * from "./types";
