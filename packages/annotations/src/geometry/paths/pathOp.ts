/** One step of a vector path in page space; a path is a list of them. */
export type PathOp =
  | { readonly op: "M"; readonly x: number; readonly y: number }
  | { readonly op: "L"; readonly x: number; readonly y: number }
  | {
      readonly op: "C";
      readonly x1: number;
      readonly y1: number;
      readonly x2: number;
      readonly y2: number;
      readonly x: number;
      readonly y: number;
    }
  | { readonly op: "Z" };

export const LINE_ENDINGS = [
  "None",
  "Square",
  "Circle",
  "Diamond",
  "OpenArrow",
  "ClosedArrow",
  "Butt",
  "ROpenArrow",
  "RClosedArrow",
  "Slash",
] as const;

export type LineEnding = (typeof LINE_ENDINGS)[number];

export interface LineEndingShape {
  readonly path: readonly PathOp[];
  readonly filled: boolean;
}
