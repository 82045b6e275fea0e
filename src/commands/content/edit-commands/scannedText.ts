import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { isScanTextBlock } from "@quorvel/text/scan/word-edits/scanWords";

/** Invisible words over the picture of a scan. */
export function isScannedText({ runs }: TextBlock): boolean {
  return runs.length > 0 && runs.every(({ invisible }) => invisible);
}

/** Where several words are one text, as some programs write them, nobody knows which ink belongs to which. */
export function canEditText(block: TextBlock): boolean {
  return !isScannedText(block) || isScanTextBlock(block);
}
