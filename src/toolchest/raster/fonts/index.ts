import { notBuilt } from "@quorvel/core/notBuilt";

/** Forgets which fonts were asked for and missing. */
export const resetStandardFontSource: () => void = notBuilt;
/** The keys of those that were asked for since. */
export const missingStandardFonts: () => readonly string[] = notBuilt;
/** True when any was added. */
export const loadStandardFonts: (keys: readonly string[], load: typeof fetch) => Promise<boolean> = notBuilt;
