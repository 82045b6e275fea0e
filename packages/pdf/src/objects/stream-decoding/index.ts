export { type DecodeBudget, decodeFlateStream, type StreamSource, storedBytes } from "./decode";
export { type DeflateTables, fixedTables, type HuffmanTable, huffman } from "./huffman";
export { type InflateCompletion, InflateError, inflate, inflateBroken, MAX_DECODED_BYTES } from "./inflate";
export { undoPredictor } from "./predictor";
