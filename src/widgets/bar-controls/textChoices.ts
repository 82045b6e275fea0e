/*
 * Holds the fixed choices for text controls as plain data: style flags, horizontal alignments and
 * vertical ones, each with a label and an icon. Alignment values are typed by the markup record,
 * so a misspelt one doesn't compile.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";

/** What the rows of text controls offer, in the order in which they show it. */

interface TextChoice<Name extends string> {
  readonly value: Name;
  readonly label: string;
  readonly icon: IconName;
}

export type TextStyleFlag = "bold" | "italic" | "underline" | "strikeout";

/**
 * A flag is named in `key`, not `value`, so code written for the alignment lists can't read these
 * entries unchanged.
 */
export const textStyleFlags: readonly (Omit<TextChoice<string>, "value"> & { readonly key: TextStyleFlag })[] = [
  { key: "bold", label: "Bold", icon: "bold" },
  { key: "italic", label: "Italic", icon: "italic" },
  { key: "underline", label: "Underline", icon: "textUnderline" },
  { key: "strikeout", label: "Strikeout", icon: "textStrikeout" },
];

/**
 * The type rejects a value outside `TextAlign`, but doesn't notice one that is left out.
 */
export const horizontalAlignments: readonly TextChoice<TextAlign>[] = [
  { value: "left", label: "Align left", icon: "alignLeft" },
  { value: "centre", label: "Centre", icon: "alignCentre" },
  { value: "right", label: "Align right", icon: "alignRight" },
  { value: "justify", label: "Justify", icon: "alignJustify" },
];

export const verticalAlignments: readonly TextChoice<VerticalAlign>[] = [
  { value: "top", label: "Top", icon: "alignTop" },
  { value: "middle", label: "Middle", icon: "alignMiddle" },
  { value: "bottom", label: "Bottom", icon: "alignBottom" },
];
