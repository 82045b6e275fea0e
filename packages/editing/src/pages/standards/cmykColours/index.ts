export type { InkConverter } from "./colourSpaces";
export { dropInkProfiles } from "./plainInks";
export { type RgbColours, scanRgbColours } from "./scanRgbColours";
