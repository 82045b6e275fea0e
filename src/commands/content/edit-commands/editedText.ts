/** What the text field asks about the text it edits. */
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { blockDirection, type Direction, hasRightToLeftChars } from "@quorvel/text/editing/right-to-left/editDirection";
import { logicalBlockText } from "@quorvel/text/editing/right-to-left/logicalText";
import { isTilted, isVerticalBlock, type TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import type { FaceOffer } from "@quorvel/text/editing/textFaces/faceOffers";
import { openContentHandle } from "../contentHandle";
import { isScannedText } from "./scannedText";

/** In the order in which it is read. */
export function editableText(block: TextBlock): string {
  return isScannedText(block) ? block.text : logicalBlockText(block);
}

export function editorDirection(block: TextBlock): Direction {
  return isScannedText(block) ? "ltr" : blockDirection(block);
}

/** Whether a text may be set in columns, or is and may be set in lines again. */
export function canTurnVertical(block: TextBlock): boolean {
  if (isVerticalBlock(block)) return true;
  if (isTilted(block.angle) || isScannedText(block) || block.runs.some(({ vertical }) => vertical)) return false;
  return !hasRightToLeftChars(block.text);
}

const STANDARD_FACES: readonly FaceOffer[] = ["Helvetica", "Times", "Courier", "Symbol", "ZapfDingbats"].map((name) => {
  const offer = { id: `std:${name}`, label: name, source: "standard" } as const;
  return { ...offer, canShow: true, hasBold: true, hasItalic: true };
});

/** The faces that a text can be set in. Those that every drawing has, until the drawing is read. */
export async function textFacesFor(text: string): Promise<readonly FaceOffer[]> {
  let document: PDFDocument;
  try {
    document = await openContentHandle();
  } catch {
    return STANDARD_FACES;
  }
  const { listTextFaces } = await import("@quorvel/text/editing/textFaces/faceOffers");
  return listTextFaces(document, text);
}
