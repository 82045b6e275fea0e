import { inflateRect, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { isStandard } from "../drawing/appearance-stream/drawnLetters";
import { StreamResources } from "../drawing/appearance-stream/resources";
import { drawText } from "../drawing/appearance-stream/textItems";
import { layOutText } from "../drawing/appearance-stream/textLayout";
import type { TextItem } from "../drawing/drawing-lists/drawingList";
import type { MarkupFont } from "../model/markupRecord";
import { createAnnotation } from "../model/operations/createAndUpdate";
import { AppearanceFonts } from "./appearance-fonts/appearanceFonts";
import { appearanceResources } from "./appearance-fonts/appearanceResources";
import { type FontFileLoader, pdfFontFetcher } from "./appearance-fonts/fontFiles";
import { FaceWriter } from "./faceObjects";
import { rectNumbers } from "./writtenEntries";

/** A line of text, and the standard font that it is set in as far as that has its letters. */
export interface FormLine {
  readonly text: string;
  readonly font: MarkupFont;
}

export interface TextFormOptions {
  /** Without one there are only the standard fonts. */
  readonly loadFont?: FontFileLoader | null;
  /** What is drawn around the lines lets the page shine through: each line does so as a whole then. */
  readonly isTranslucent?: boolean;
}

interface DrawnForm {
  readonly ref: PDFRef;
  readonly content: string;
  readonly box: readonly number[];
  readonly resources: StreamResources;
}

/**
 * Draws lines whose letters the standard fonts lack (Polish, Russian, Japanese and all others that we have a font for), each
 * as a form that pages place by the start of its baseline. The fonts come into the file with what was drawn.
 */
export class TextForms {
  readonly #forms = new Map<string, DrawnForm>();

  private constructor(
    private readonly document: PDFDocument,
    private readonly fonts: AppearanceFonts,
    private readonly isTranslucent: boolean,
  ) {}

  /** For these lines and parts of them. Null when the standard fonts have all of their letters, or there are no others. */
  static async for(
    document: PDFDocument,
    lines: readonly FormLine[],
    { loadFont = pdfFontFetcher(), isTranslucent = false }: TextFormOptions = {},
  ): Promise<TextForms | null> {
    const foreign = lines.filter(({ text }) => !isStandard(text));
    if (foreign.length === 0) return null;
    const markup = createAnnotation("square", { page: 0, box: { x1: 0, y1: 0, x2: 1, y2: 1 }, rotation: 0 });
    const shown = { ...markup, displayItems: foreign.map(itemOf) };
    const fonts = await AppearanceFonts.for([shown], loadFont);
    return fonts && new TextForms(document, fonts, isTranslucent);
  }

  /** Whether a line has to be drawn here. */
  isFor(text: string): boolean {
    return !isStandard(text);
  }

  has(letter: string, font: MarkupFont): boolean {
    return isStandard(letter) || this.fonts.fallbacksFor(font).some((face) => face.hasAll(letter));
  }

  /** With a question mark for each letter that no font has. */
  drawable(text: string, font: MarkupFont): string {
    return Array.from(text, (letter) => (this.has(letter, font) ? letter : "?")).join("");
  }

  width(line: FormLine): number {
    return layOutText(itemOf(line), this.fonts)[0].width;
  }

  /** What a page draws to show the line. */
  form(line: FormLine): PDFRef {
    const key = JSON.stringify(line);
    const known = this.#forms.get(key);
    if (known) return known.ref;
    const resources = new StreamResources();
    const { operators, corners } = drawText(itemOf(line), resources, this.fonts);
    const box = rectNumbers(inflateRect(rectFromPoints(corners), 1));
    const form = { ref: this.document.context.nextRef(), content: operators.join("\n"), box, resources };
    this.#forms.set(key, form);
    return form.ref;
  }

  /** Writes the forms and their fonts, once all lines are drawn. */
  async write(): Promise<void> {
    const { context } = this.document;
    const faces = new FaceWriter(context);
    for (const { ref, content, box, resources } of this.#forms.values()) {
      const group = this.isTranslucent && { Group: { S: "Transparency" } };
      const entries = { Type: "XObject", Subtype: "Form", BBox: [...box], ...group };
      const stream = context.flateStream(content, {
        ...entries,
        Resources: (await appearanceResources(this.document, resources, faces.refOf)) ?? {},
      });
      context.assign(ref, stream);
    }
    faces.write();
  }
}

/** From the bottom of a line up to its baseline, in sizes of its font. */
const BASELINE = 0.3;

function itemOf({ text, font }: FormLine): TextItem {
  const bottom = -BASELINE * font.size;
  return {
    ...{ kind: "text", text, font, rotation: 0, opacity: 1 },
    ...{ align: "left", verticalAlign: "bottom" },
    box: { x1: 0, y1: bottom, x2: 0, y2: bottom + font.size },
  };
}
