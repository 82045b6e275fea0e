/**
 * Small PDFs for the renderer, which draws only the normal appearance of a widget: in them each chosen widget is a push
 * button whose normal appearance is the look that is wanted. They are drawn from and thrown away.
 */
export { appendSwapUpdate } from "./swap-files/appendSwapUpdate";
export { buildSwapFile, type SwapPageGeometry } from "./swap-files/buildSwapFile";
export { findStartXref, scanPdfValue, trailerSecurityText } from "./swap-files/lastSection";
export { SWAP_FILE_LIMITS, SWAP_SKIP_KEYS, type SwapFileLimits } from "./swap-files/objectGatherer";
