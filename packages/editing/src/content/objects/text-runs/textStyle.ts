import { BLACK } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";

/** How text that people write onto a page looks. */
export interface TextStyle {
  /** "std:" and a standard family, or "doc:" and a family of the document's own fonts. */
  readonly family: string;
  readonly size: number;
  readonly colour: Colour;
  readonly bold: boolean;
  readonly italic: boolean;
  readonly underline: boolean;
  readonly strike: boolean;
  readonly align: "left" | "centre" | "right";
  /** As a multiple of the size. */
  readonly lineSpacing: number;
  /** A web or mail address. */
  readonly link: string | null;
  readonly justify?: true;
  readonly vertical?: true;
}

export const defaultTextStyle: TextStyle = {
  family: "std:Helvetica",
  size: 12,
  colour: BLACK,
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  align: "left",
  lineSpacing: 1.2,
  link: null,
};
