import type { TextBlock } from "@quorvel/text/editing/text-blocks";

/** Invisible words over the picture of a scan. */
export function isScannedText({ runs }: TextBlock): boolean {
  return runs.length > 0 && runs.every(({ invisible }) => invisible);
}
