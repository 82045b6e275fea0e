/** Why something can't be used now, as the command search says it. */
export const NEEDS_DOCUMENT = "Open a document first";
export const NEEDS_MARKUPS = "Select a markup first";
export const COMPARISON_OPEN = "Close the comparison first";
export const NOT_NOW = "Not available now";
export const TOO_BIG = "Over 1 GB: extract pages first";
export const PAGES_BUSY = "Wait for the page work to finish";

/** Whoever sees a dimmed entry in its menu knows these without being told. */
export function isPlainReason(reason: string): boolean {
  return [NEEDS_DOCUMENT, NEEDS_MARKUPS, NOT_NOW].includes(reason);
}
