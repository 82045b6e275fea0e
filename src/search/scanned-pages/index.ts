export { ScannedPages } from "./ScannedPages";
