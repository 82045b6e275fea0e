/*
 * Collects the colours, captions, borders and font for drawing form widgets, from the renderer's
 * record and, where there are any, the facts read from the file. The three builders share
 * `coloursOf`, in which null stands for a colour that is missing or unusable.
 */
import { makeColour, toHexColour } from "@quorvel/core/geometry/colour";
import type { FieldFacts } from "@quorvel/pdf/files/page-readers/widgetFacts";
import type { AnnotationData } from "../renderer/rendererLibrary";
import type { ButtonFace, EntryFace, ToggleFace } from "./widgetRecords";

const MAX_BORDER_WIDTH = 100;

export function buttonFaceOf(widget: AnnotationData, facts: FieldFacts | null, hasAppearance: boolean): ButtonFace {
  return {
    caption: facts?.caption ?? null,
    ...(facts?.rolloverCaption && { rolloverCaption: facts.rolloverCaption }),
    ...(facts?.downCaption && { downCaption: facts.downCaption }),
    ...coloursOf(widget),
    ...(hasAppearance && { appearance: true }),
  };
}

export function toggleFaceOf(widget: AnnotationData, facts: FieldFacts | null): ToggleFace {
  const colours = coloursOf(widget);
  // NaN fails both comparisons below, so a border without a known width gets no `borderWidth`.
  const width = widget.borderStyle?.width ?? Number.NaN;
  const hasBorder = colours.border !== null && width >= 0 && width <= MAX_BORDER_WIDTH;
  return {
    caption: facts?.caption ?? null,
    ...colours,
    valueEntry: facts?.hasValueEntry ?? false,
    sameLooks: facts?.sameOnOffLook ?? false,
    ...(hasBorder && { borderWidth: width }),
  };
}

export function entryFaceOf(widget: AnnotationData): EntryFace {
  const width = widget.borderStyle?.width ?? 0;
  // A missing width counts as 0, but one that is negative, NaN or above the limit becomes 1.
  const borderWidth = width >= 0 && width <= MAX_BORDER_WIDTH ? width : 1;
  return { ...coloursOf(widget), borderWidth, font: widget.defaultAppearanceData?.fontName ?? "" };
}

function coloursOf({ backgroundColor, borderColor, defaultAppearanceData }: AnnotationData) {
  return {
    background: hexColour(backgroundColor),
    border: hexColour(borderColor),
    text: hexColour(defaultAppearanceData?.fontColor),
  };
}

function hexColour(channels: ArrayLike<number> | null | undefined): string | null {
  // Also catches missing channels, whose length is undefined. Colours of one or four channels give
  // null, too.
  if (channels?.length !== 3) return null;
  const [r, g, b] = Array.from(channels);
  return [r, g, b].every(Number.isFinite) ? toHexColour(makeColour(r, g, b)).toLowerCase() : null;
}
