/*
 * Prepares the overlay texts of all areas together and hands out a writer for each text that the
 * standard faces do not cover. `for` must come first, as it collects the texts from which
 * `TextForms` is made. `writerFor` then measures lines and puts each drawn line into the resources
 * as a form, and `finish` writes what the forms need at the end. All of them share the one
 * `TextForms`, which may be null; then there are no writers and nothing to finish.
 */
import type { FontFileLoader } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";
import { TextForms } from "@quorvel/annotations/pdf/textForms";
import { WHITE } from "@quorvel/core/geometry/colour";
import { type PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { fontLike } from "../../../pages/output/lineFont";
import type { LineWriter } from "../../fonts/standardFaces";
import { formatPdfNumber } from "../../stream/operations/serializeContent";
import { freeResourceName, ownSubDictionary } from "../../stream/pageContents";
import type { RedactionArea } from "./redactionRecords";

export const USUAL_FACE = "Helvetica";
export const USUAL_SIZE = 12;

/** The texts on redacted areas in any language: the fonts that we ship have the letters that the standard ones lack. */
export class AreaTexts {
  private constructor(private readonly forms: TextForms | null) {}

  static async for(
    document: PDFDocument,
    areas: Iterable<readonly RedactionArea[]>,
    loadFont?: FontFileLoader | null,
  ): Promise<AreaTexts> {
    const texts = [...areas].flat().filter(({ overlayText }) => overlayText);
    // The texts are listed at the usual size, whatever size is drawn later; `writerFor` gets the
    // real one. Both take the text from `textOf`, so that the same normalized string is prepared
    // and asked for.
    const lines = texts.map((area) => ({ text: textOf(area), font: fontOf(area, USUAL_SIZE) }));
    return new AreaTexts(await TextForms.for(document, lines, { loadFont }));
  }

  /** Undefined where the standard face does. */
  writerFor(area: RedactionArea, size: number, resources: PDFDict): LineWriter | undefined {
    const { forms } = this;
    if (!forms?.isFor(textOf(area))) return undefined;
    const font = fontOf(area, size);
    // Measuring and drawing both go through here, so the width that is reported belongs to the
    // very line that is shown.
    const lineOf = (line: string) => ({ text: forms.drawable(line, font), font });
    return {
      width: (line) => forms.width(lineOf(line)),
      shown(line, { x, y }) {
        const objects = ownSubDictionary(resources, "XObject");
        // The free name is sought anew for each line, after the earlier lines were entered, so
        // that no line takes the place of another.
        const name = freeResourceName(objects, "QwRT");
        objects.set(PDFName.of(name), forms.form(lineOf(line)));
        // The form is drawn from its own origin, so the origin is moved to the line's place. `q`
        // and `Q` keep that move from reaching the next line.
        return `q 1 0 0 1 ${formatPdfNumber(x)} ${formatPdfNumber(y)} cm /${name} Do Q\n`;
      },
    };
  }

  /** To be called once all are drawn. */
  async finish(): Promise<void> {
    await this.forms?.write();
  }
}

/** Some systems write each accent behind its letter. */
export const textOf = ({ overlayText = "" }: RedactionArea) => overlayText.normalize("NFC");

const fontOf = ({ face = USUAL_FACE, textColour = WHITE }: RedactionArea, size: number) =>
  fontLike(face, size, textColour);
