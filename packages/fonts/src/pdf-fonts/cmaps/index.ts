export { addCMapFile } from "./cmapFiles";
export { cidCMapUnicode } from "./unicodeTable";
