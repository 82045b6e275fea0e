/*
 * Collects the words of markups and form fields, each with a way to find where a stretch of them
 * stands. Notes give their contents directly. The rest is read from the drawn pages: the current
 * content is opened as a document of its own, and the glyphs that belong to annotations are
 * gathered from each page concerned. `textOf` joins them to text and keeps the way back from
 * characters to glyphs.
 */
import { showToast } from "@app/state/app-store/toasts";
import { inTurn } from "@app/state/drawing/turns";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { Quad } from "@quorvel/core/geometry/geometry";
import { addPoints } from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type DrawnGlyph, fontsOf } from "@quorvel/viewer/document/drawnGlyphs";
import { openPlainDocument } from "@quorvel/viewer/document/opening/plainDocument";
import { glyphsOf, joinGlyphs, linesOfGlyphs } from "./redaction-check/checkedGlyphs";
import { drawingListOf } from "./redaction-check/pageCheck";
import { contentNow } from "./redaction-marks/applying";
import { isRedactionMark } from "./redaction-marks/marks";

/** What a markup or a form field says, over what the page itself says. */
export interface TextOnTop {
  readonly page: PageIndex;
  readonly text: string;
  /** Where a part of it stands. */
  places(start: number, end: number): readonly Quad[];
}

/** The texts of all markups and fields of the drawing in front, as they are shown. Notes say what they hold. */
export async function textsOnTop(): Promise<readonly TextOnTop[]> {
  const markups = (storeInFront()?.all() ?? []).filter((markup) => !isRedactionMark(markup));
  // A note's words aren't laid out on the page, so any stretch of them is placed at the note's
  // whole rectangle.
  const notes = markups.flatMap(({ type, page, contents, rect }): TextOnTop[] =>
    type === "text" && contents.trim() ? [{ page, text: contents, places: () => [quadFromRect(rect)] }] : [],
  );
  const fieldPages = (await engineInFront().engineHandles()?.backend.fieldPages()) ?? [];
  // A page with both markups and fields is read once. The comparison is needed because a plain
  // sort would put 10 before 2.
  const pages = [...new Set([...markups.map(({ page }) => page), ...fieldPages])].sort((a, b) => a - b);
  if (pages.length === 0) return notes;
  // Without a file the notes can still be searched, so they are returned along with the message.
  const file = await inTurn(contentNow);
  if (!file) {
    showToast("What markups and form fields say could not be searched.", "error");
    return notes;
  }
  const { document, close } = await openPlainDocument(file);
  try {
    const shown: TextOnTop[] = [];
    for (const index of pages) {
      // Page indexes count from 0 here, `getPage` from 1.
      const page = await document.getPage(index + 1);
      const list = await drawingListOf(page);
      const { glyphs } = glyphsOf(list, await fontsOf(page, list));
      // Glyphs of the page's own content have no annotation.
      const written = glyphs.filter(({ annotation }) => annotation !== null);
      // Grouped so that the words of one markup don't run into those of the next.
      for (const own of groupBy(written, ({ annotation }) => annotation).values()) shown.push(textOf(own, index));
      page.cleanup();
    }
    return [...notes, ...shown];
  } finally {
    await close();
  }
}

function textOf(glyphs: readonly DrawnGlyph[], page: PageIndex): TextOnTop {
  const { text, sources } = joinGlyphs(glyphs);
  const places = (start: number, end: number) => {
    // A negative source is a character without a glyph, and a glyph may stand for several
    // characters. With sources 0, 0, -1, 1, the stretch from 0 to 4 gives glyphs 0 and 1; `end`
    // itself is left out.
    const found = new Set(sources.slice(start, end).filter((source) => source >= 0));
    return linesOfGlyphs(Array.from(found, (source) => glyphs[source])).map(quadOfLine);
  };
  return { page, text, places };
}

/** How far letters reach below their baseline, in em. */
const DESCENT = 0.25;

function quadOfLine(line: readonly DrawnGlyph[]): Quad {
  // The line must hold at least one glyph. Its height comes from the first one alone.
  const [{ origin, up }, last] = [line[0], line.at(-1)!];
  const [start, end] = [origin, addPoints(last.origin, last.along)].map((point) => ({
    x: point.x - DESCENT * up.x,
    y: point.y - DESCENT * up.y,
  }));
  // Measured from the lowered edge: with `up` 10 high and a baseline at 100, the box runs from
  // 97.5 to 110.
  const [left, right] = [start, end].map((point) => ({
    x: point.x + (1 + DESCENT) * up.x,
    y: point.y + (1 + DESCENT) * up.y,
  }));
  // Round the box from the start of the lower edge, along the writing direction, so turned text
  // keeps its slant.
  return [start, end, right, left];
}
