export * from "./anchors.generated";
export * from "./letters.generated";
export * from "./markAdjustments";
export * from "./marks";
export type { Anchor, ByCode, JoinedLetter, LetterForms } from "./types";
