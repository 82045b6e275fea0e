export { glyphUnderAreas } from "./glyphsUnderAreas";
export type { RedactionArea, RedactionCounts, RedactionOptions } from "./redactionRecords";
export { redactPages } from "./redactPages";
