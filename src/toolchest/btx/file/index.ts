export { type BtxLimits, readBtx } from "./readBtx";
export * from "./types";
export { writeBtx } from "./writeBtx";
export { deflateFixed } from "./zlibWriter";
