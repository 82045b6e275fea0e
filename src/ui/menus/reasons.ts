/** Why something can't be used now, as the command search says it. */
export const NEEDS_DOCUMENT = "Open a document first";
export const COMPARISON_OPEN = "Close the comparison first";
export const NOT_NOW = "Not available now";
export const PAGES_BUSY = "Wait for the page work to finish";
