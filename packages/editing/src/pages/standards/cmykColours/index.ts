export { dropInkProfiles } from "./inkProfiles";
export { scanRgbColours } from "./scanRgbColours";
