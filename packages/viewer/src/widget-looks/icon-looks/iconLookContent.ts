/*
 * Writes the drawing operators for a button's look, one line for each part, from the back to the
 * front: background, border, icon, caption. The box inside the border goes to `captionLayout`,
 * whose two results place the icon and the caption. Both are clipped, and each saves and restores
 * the graphics state so that nothing leaks into the next part. The resource names must be those in
 * the form's dictionary.
 */
import { operator } from "@quorvel/annotations/drawing/appearance-stream/operators";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { usableCaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { IconLook } from "../widgetLook";
import type { CaptionBox, CaptionPlacement } from "./captionBox";
import { captionLayout } from "./captionLayout";
import { captionOperand, withLatin1Only } from "./captionText";
import { type SymbolGlyph, symbolCaptionGlyphs } from "./symbolGlyphs";

/** The resource names that the content uses. */
export const ICON_RESOURCE = "/QvIcon";
export const CAPTION_RESOURCE = "/QvCap";

function fillColourOp(colour: readonly number[]): string {
  return operator(colour.length === 1 ? "g" : colour.length === 3 ? "rg" : "k", ...colour);
}

function strokeColourOp(colour: readonly number[]): string {
  return operator(colour.length === 1 ? "G" : colour.length === 3 ? "RG" : "K", ...colour);
}

/** The content stream that draws a look in a box of this size at the origin. */
export function iconLookContent(look: IconLook, width: number, height: number): string {
  const lines: string[] = [];
  if (look.background) lines.push(`${fillColourOp(look.background)} ${operator("re", 0, 0, width, height)} f`);
  // Without a border its width doesn't count, so the icon and caption get the full box.
  const edge = look.border ? look.borderWidth : 0;
  if (look.border && edge > 0) {
    // A stroke lies half on each side of its path, so the frame is moved in by half its width: a
    // border of 2 in a box of 44 by 24 gives 1 1 42 22.
    const frame = operator("re", edge / 2, edge / 2, width - edge, height - edge);
    lines.push(`${operator("w", edge)} ${strokeColourOp(look.border)} ${frame} S`);
  }
  const inner = { x: edge, y: edge, w: Math.max(0, width - 2 * edge), h: Math.max(0, height - 2 * edge) };
  const { icon, caption } = captionLayout(look.layout, inner, look.caption, look.captionSize, look.captionFont);
  // An empty `bbox` would make `iconScales` divide by zero.
  if (icon.w > 0 && icon.h > 0 && rectWidth(look.bbox) > 0 && rectHeight(look.bbox) > 0) {
    lines.push(iconLine(look, icon));
  }
  if (caption && look.caption) lines.push(captionLine(look, look.caption, caption, inner));
  return lines.join("\n");
}

/**
 * Leaves its `q` open; the caller has to add the closing `Q`.
 */
function clipTo({ x, y, w, h }: CaptionBox): string {
  return `q ${operator("re", x, y, w, h)} W n`;
}

function iconLine(look: IconLook, box: CaptionBox): string {
  const { bbox, fit } = look;
  const [sx, sy] = iconScales(look, box);
  // `fit.at` shares out the space left over: an icon 20 wide after scaling, in a box of 40, moves
  // by 10 at 0.5. The last term cancels the offset of the `bbox` itself.
  const tx = box.x + (box.w - rectWidth(bbox) * sx) * fit.at[0] - bbox.x1 * sx;
  const ty = box.y + (box.h - rectHeight(bbox) * sy) * fit.at[1] - bbox.y1 * sy;
  return `${clipTo(box)} ${operator("cm", sx, 0, 0, sy, tx, ty)} ${ICON_RESOURCE} Do Q`;
}

function iconScales({ bbox, fit }: IconLook, box: CaptionBox): readonly [number, number] {
  const width = rectWidth(bbox);
  const height = rectHeight(bbox);
  const isBigger = width > box.w || height > box.h;
  // "N" keeps the icon's size, "B" scales only one that is bigger than the box, and "S" only one
  // that isn't.
  if (fit.when === "N" || (fit.when === "B" && !isBigger) || (fit.when === "S" && isBigger)) return [1, 1];
  const scales = [box.w / width, box.h / height] as const;
  if (fit.how === "A") return scales;
  // The smaller ratio keeps the proportions and fits both ways: 10 by 20 in 40 by 40 has ratios 4
  // and 2, so 2 is used.
  const both = Math.min(...scales);
  return [both, both];
}

function captionLine(look: IconLook, caption: string, placement: CaptionPlacement, inner: CaptionBox): string {
  const colour = look.captionColour?.length ? fillColourOp(look.captionColour) : "0 g";
  const font = usableCaptionFont(look.captionFont, caption);
  const glyphs = symbolCaptionGlyphs(font, caption);
  if (glyphs) return [clipTo(inner), colour, ...outlines(glyphs, placement), "Q"].join(" ");
  // A column that was cut brings its own shorter text; otherwise the whole caption is shown.
  const { x, y, size, text = caption } = placement;
  const operand = captionOperand(font.embedded?.codes ? text : withLatin1Only(caption), font);
  const start = `${operator("Tf", CAPTION_RESOURCE, size)} ${colour} ${operator("Td", x, y)}`;
  return `${clipTo(inner)} BT ${start} ${operand} Tj ET Q`;
}

function outlines(glyphs: readonly SymbolGlyph[], { x, y, size }: CaptionPlacement): string[] {
  const scale = size / 1000;
  let pen = x;
  return glyphs.flatMap(({ path, advance }) => {
    const start = pen;
    // The pen moves on for a blank glyph too. With advances of 1000 at size 10, "4 4" from 35
    // draws at 35 and 55.
    pen += advance * scale;
    return path.trim() === "" ? [] : [`q ${operator("cm", scale, 0, 0, scale, start, y)} ${path} f Q`];
  });
}
