import { PDFArray, PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { plainColoursOf } from "../../content/pictures";
import { forEachObject } from "../../content/streams";

const PLAIN = { gray: PDFName.of("DeviceGray"), cmyk: PDFName.of("DeviceCMYK") } as const;
const DEFAULTS = ["DefaultGray", "DefaultCMYK"].map((key) => PDFName.of(key));

/** Presses that know no profiles take inks and grey as the numbers they are. */
export function dropInkProfiles(document: PDFDocument): void {
  forEachObject(document, (value) => {
    if (value instanceof PDFArray) {
      for (let index = 0; index < value.size(); index++) {
        const plain = plainInks(document, value.get(index));
        if (plain) value.set(index, plain);
      }
      return;
    }
    const dict = value instanceof PDFDict ? value : value.dict;
    for (const [key, entry] of dict.entries()) {
      const plain = plainInks(document, entry);
      if (plain && DEFAULTS.includes(key)) dict.delete(key);
      else if (plain) dict.set(key, plain);
    }
  });
}

/** Null for all but colour spaces of grey or inks that come with a measure. */
function plainInks({ context }: PDFDocument, value: Parameters<typeof plainColoursOf>[1]): PDFName | null {
  const space = context.lookup(value);
  if (!(space instanceof PDFArray) || space.size() !== 2) return null;
  const colours = plainColoursOf(context, space);
  return colours === "gray" || colours === "cmyk" ? PLAIN[colours] : null;
}
