export { glyphUnderAreas } from "./glyphsUnderAreas";
export type { RedactionArea, RedactionCounts, RedactionOptions } from "./redactionRecords";
export { redactPage, redactPages } from "./redactPages";
