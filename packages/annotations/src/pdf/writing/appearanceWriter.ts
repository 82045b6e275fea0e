import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { inflateRect, rectUnionAll } from "@quorvel/core/geometry/rect";
import { type PDFDocument, PDFName, PDFNumber, type PDFPage, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { AppearanceFaces } from "../../drawing/appearance-stream/appearance";
import { appearanceStream } from "../../drawing/appearance-stream/appearanceStream";
import type { DisplayedLook } from "../../drawing/drawing-lists/drawingList";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import { pathBounds } from "../../geometry/paths/path";
import type { Annotation } from "../../model/markupRecord";
import { appearanceResources } from "../appearance-fonts/appearanceResources";
import { FaceWriter } from "../faceObjects";
import { DRAWN_KEY } from "../ownKeys";
import { userUnitOf } from "../page-measures/rectilinear";
import { rectNumbers } from "../writtenEntries";

/** Compressing shorter streams takes more time than it saves room. */
const LEAST_COMPRESSED = 512;

export interface WrittenAppearance {
  readonly stream: PDFRef;
  /** All that it paints, and the markup's rect. */
  readonly rect: Rect;
}

export type DrawnMarkup = Annotation & DisplayedLook;

/** Writes appearance streams, which share their embedded fonts. */
export class AppearanceWriter {
  readonly #faces: FaceWriter;

  constructor(
    private readonly document: PDFDocument,
    private readonly fonts: AppearanceFaces | null,
  ) {
    this.#faces = new FaceWriter(document.context);
  }

  /** Null for a markup that can't be drawn; other programs then draw it in their own way. */
  async write(markup: DrawnMarkup): Promise<WrittenAppearance | null> {
    const { context } = this.document;
    const drawn = asPrinted(markup);
    try {
      const page = this.document.getPage(markup.page);
      const { bbox, matrix, content, resources } = appearanceStream(drawn, {
        fonts: this.fonts,
        pageRotation: pageRotationOf(page),
        userUnit: userUnitOf(page.node),
      });
      const rect = rectUnionAll([markup.rect, bbox, ...paintedBeyond(drawn)]);
      const dictionary = await appearanceResources(this.document, resources, this.#faces.refOf);
      const entries = {
        Type: "XObject",
        Subtype: "Form",
        BBox: rectNumbers(rect),
        Matrix: [...matrix],
        Resources: dictionary ?? undefined,
        [DRAWN_KEY]: true,
      };
      const isLong = content.length >= LEAST_COMPRESSED;
      const stream = isLong ? context.flateStream(content, entries) : context.stream(content, entries);
      return { stream: context.register(stream), rect };
    } catch (error) {
      console.warn(`the appearance of markup ${markup.id} could not be written`, error);
      return null;
    }
  }

  /** Writes the embedded fonts, once it is known which of their characters are used. */
  finish(): void {
    this.#faces.write();
  }
}

/** A markup that shows in print alone needs an appearance all the same. */
function asPrinted(markup: DrawnMarkup): DrawnMarkup {
  const { print, noView, hidden } = markup.flags;
  return print && noView && !hidden ? { ...markup, flags: { ...markup.flags, noView: false } } : markup;
}

export function pageRotationOf({ node }: PDFPage): PageRotation {
  const rotate = node.context.lookup(node.getInheritableAttribute(PDFName.of("Rotate")));
  return writtenRotation(rotate instanceof PDFNumber ? rotate.asNumber() : 0);
}

/** Measurements reach out of their markups, and a counted note is drawn round the corner that the rect of a note hangs from. */
function paintedBeyond(markup: DrawnMarkup): Rect[] {
  const items = markup.displayItems ?? (markup.type === "text" && markup.count ? markupDrawingList(markup) : []);
  return items.flatMap((item) => {
    const box = item.kind === "path" && pathBounds(item.path);
    return box ? inflateRect(box, (item.stroke?.width ?? 0) / 2) : [];
  });
}
