export type { ColourConverter } from "./colourSpaces";
export { type RgbColours, scanRgbColours } from "./scanRgbColours";
