import { BLACK } from "@quorvel/core/geometry/colour";
import { rectFromCoords, rectUnionAll } from "@quorvel/core/geometry/rect";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { parseFontName } from "../textFaces/documentFonts";
import type { VerticalRecord } from "../vertical-text/verticalRecord";
import { standardFamilyOf } from "./blockStyle";
import type { TextBlock } from "./textBlock";

/** The block of a vertical text as it was stored; null when what is drawn isn't that text. */
export function verticalBlock(
  runs: readonly TextObject[],
  record: VerticalRecord,
  layers: readonly string[],
): Omit<TextBlock, "id"> | null {
  const known = new Set(record.text);
  const isSame = runs.every(({ text }) =>
    Array.from(text).every((character) => /\s/.test(character) || known.has(character)),
  );
  if (!isSame) return null;
  const { size, pitch, origin, height, region, text } = record;
  const ink = rectUnionAll(runs.map(({ bounds }) => bounds));
  const columns = Math.max(1, Math.round((ink.x2 - origin.x - size) / pitch) + 1);
  const depth = height ?? Math.max(size, origin.y - ink.y1);
  const latin = runs.find(({ vertical }) => !vertical);
  const { bold, italic } = parseFontName(latin?.baseFont ?? "");
  return {
    kind: "text",
    page: runs[0].page,
    runs,
    lines: [text],
    text,
    bounds: rectFromCoords(origin.x, origin.y - depth, origin.x + (columns - 1) * pitch + size, origin.y),
    origin,
    angle: 0,
    width: size,
    style: {
      family: `std:${standardFamilyOf(latin?.baseFont ?? "")}`,
      size,
      colour: runs[0].colour ?? BLACK,
      bold,
      italic,
      underline: false,
      strike: false,
      align: "left",
      lineSpacing: pitch / size,
      link: null,
      vertical: true,
    },
    decorations: [],
    look: { ink: null, layers },
    verticalBox: { origin, height, region, columns },
  };
}
