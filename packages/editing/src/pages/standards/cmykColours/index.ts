export type { InkConverter } from "./colourSpaces";
export { type RgbColours, scanRgbColours } from "./scanRgbColours";
