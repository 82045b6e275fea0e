export { COMMON_COLOURS, ColourPicker } from "./ColourPicker";
export { drawColourWheel, type Hsv, hexToHsv, hsvToHex } from "./colourWheel";
export { HexField } from "./HexField";
export { Swatch } from "./Swatch";
