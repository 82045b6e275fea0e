export { type BtxLimits, readBtx } from "./readBtx";
export * from "./types";
export { bytesOfCharacters } from "./values";
export { writeBtx } from "./writeBtx";
export { deflateFixed } from "./zlibWriter";
