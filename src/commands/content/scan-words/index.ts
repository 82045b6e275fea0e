import { notBuilt } from "@quorvel/core/notBuilt";
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "@quorvel/text/editing/text-blocks";

/** What changes of a scanned text. */
export interface ScanEdit {
  readonly text: string;
  readonly style?: TextStyle;
}

/** Draws changed words into the picture of a scan. */
export const editScanText: (document: PDFDocument, block: TextBlock, edit: ScanEdit) => Promise<void> = notBuilt;
