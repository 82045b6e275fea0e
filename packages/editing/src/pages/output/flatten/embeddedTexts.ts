/*
 * Turns texts of fields into form XObjects by way of the drawing code of annotations: a text
 * travels as the one display item of a square markup. Fonts are chosen up front from the texts
 * handed to `for`, and `draw` then registers a form for a text they can show. The forms refer to
 * faces through one shared FaceWriter, so `write` has to come after the last `draw`.
 */
import { appearanceStream } from "@quorvel/annotations/drawing/appearance-stream/appearanceStream";
import { splitByFace } from "@quorvel/annotations/drawing/appearance-stream/faceRuns";
import type { TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AppearanceFonts } from "@quorvel/annotations/pdf/appearance-fonts/appearanceFonts";
import { appearanceResources } from "@quorvel/annotations/pdf/appearance-fonts/appearanceResources";
import { drawnLine } from "@quorvel/annotations/pdf/appearance-fonts/drawnLine";
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { FaceWriter } from "@quorvel/annotations/pdf/faceObjects";
import { colourFromPdf } from "@quorvel/core/geometry/colour";
import { inflateRect } from "@quorvel/core/geometry/rect";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { StandardFont } from "../pageDrawing";
import type { FieldLines } from "./fieldDrawing";

/** Draws the texts of fields whose letters the standard fonts don't have, with fonts that come into the file. */
export class EmbeddedTexts {
  readonly #faces: FaceWriter;

  private constructor(
    private readonly document: PDFDocument,
    private readonly fonts: AppearanceFonts | null,
  ) {
    this.#faces = new FaceWriter(document.context);
  }

  static async for(
    document: PDFDocument,
    texts: readonly FieldLines[],
    loadFont: FontFileLoader | null,
  ): Promise<EmbeddedTexts> {
    return new EmbeddedTexts(document, await AppearanceFonts.for(texts.map(markupOf), loadFont));
  }

  /** A form that shows the text in its place on the page; null when no font has all of its letters. */
  async draw(text: FieldLines, standard: StandardFont): Promise<PDFRef | null> {
    const { fonts, document } = this;
    const item = itemOf(text);
    const fallbacks = fonts?.fallbacksFor(item.font) ?? [];
    // A run without a face is left to the standard font, which must then have each of its letters.
    // A single letter that neither has gives up the whole text, so that no value shows with a gap.
    const isDrawn = text.lines.every((line) =>
      splitByFace(drawnLine(line), null, fallbacks).every(
        (run) => run.face !== null || [...run.text].every((letter) => standard.has(letter)),
      ),
    );
    // Without `fonts` there is no form, even for a text that the standard font covers alone.
    if (!fonts || !isDrawn) return null;
    const { content, resources } = appearanceStream(markupOf(text), { fonts });
    // The box is the text's own rectangle and the form has no matrix, so FieldPainter can paint it
    // with a plain Do in the coordinates of the field.
    const { x1, y1, x2, y2 } = text.rect;
    return document.context.register(
      document.context.flateStream(content, {
        Type: "XObject",
        Subtype: "Form",
        BBox: [x1, y1, x2, y2],
        Resources: (await appearanceResources(document, resources, this.#faces.refOf)) ?? {},
      }),
    );
  }

  /** Writes the fonts, once all texts are drawn. */
  write(): void {
    this.#faces.write();
  }
}

/**
 * Leaves the room that arrangeFieldText measured with: the border plus 2 at the sides, the border
 * alone above and below. With a border of 1, a field from 20 to 40 across and 20 to 30 up gets a
 * box from 23 to 37 and 21 to 29.
 */
function itemOf({ kind, lines, rect, border, size, align, colour }: FieldLines): TextItem {
  return {
    kind: "text",
    text: lines.join("\n"),
    box: inflateRect(rect, -2 - border, -border),
    rotation: 0,
    font: { family: "Helvetica", size, colour: colourFromPdf(colour) },
    align,
    verticalAlign: kind === "line" ? "middle" : "top",
    opacity: 1,
  };
}

function markupOf(text: FieldLines) {
  const markup = createAnnotation("square", { page: 0, box: text.rect, rotation: 0 });
  return { ...markup, displayItems: [itemOf(text)] };
}
