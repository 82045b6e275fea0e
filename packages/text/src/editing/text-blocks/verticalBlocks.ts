/*
 * Rebuilds an editable block from a stored record and the runs drawn for it. Text, size, pitch and
 * placement come from the record; page and colour come from the first run, and the font's family
 * and weight from the first run that isn't vertical. The drawn bounds are turned back into the
 * text's own axes to count columns: with size 10, pitch 15 and ink up to 40, round(30 / 15) + 1
 * gives 3. They also give the depth where no height was stored.
 */
import { BLACK } from "@quorvel/core/geometry/colour";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { parseFontName } from "../textFaces/documentFonts";
import { textMatrix } from "../textWriter/layoutText";
import type { VerticalRecord } from "../vertical-text/verticalRecord";
import { standardFamilyOf } from "./blockStyle";
import type { TextBlock } from "./textBlock";

/** The block of a vertical text as it was stored; null when what is drawn isn't that text. */
export function verticalBlock(
  runs: readonly TextObject[],
  record: VerticalRecord,
  layers: readonly string[],
): Omit<TextBlock, "id"> | null {
  // A set splits by code points, as Array.from does below, so characters outside the basic plane
  // match whole.
  const known = new Set(record.text);
  // Only membership counts, not order or number: for "ABC", a run "CA" passes and "AD" doesn't.
  const isSame = runs.every(({ text }) =>
    Array.from(text).every((character) => /\s/.test(character) || known.has(character)),
  );
  if (!isSame) return null;
  const { size, pitch, origin, angle, height, region, text } = record;
  const toPage = textMatrix(origin, angle);
  const ink = transformRect(invertMatrix(toPage), rectUnionAll(runs.map(({ bounds }) => bounds)));
  const columns = Math.max(1, Math.round((ink.x2 - size) / pitch) + 1);
  const depth = height ?? Math.max(size, -ink.y1);
  const latin = runs.find(({ vertical }) => !vertical);
  const { bold, italic } = parseFontName(latin?.baseFont ?? "");
  return {
    kind: "text",
    page: runs[0].page,
    runs,
    lines: [text],
    text,
    bounds: transformRect(toPage, rectFromCoords(0, -depth, (columns - 1) * pitch + size, 0)),
    origin,
    angle,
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
    verticalBox: { origin, angle, height, region, columns },
  };
}
