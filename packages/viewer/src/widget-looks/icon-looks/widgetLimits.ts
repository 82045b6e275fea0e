export const WIDGET_LIMITS = Object.freeze({
  /** Widgets of a page whose looks are drawn. */
  maxWidgets: 256,
  /** Of one widget's canvas. */
  maxPixels: 4e6,
  /** Of all widget canvases of a page. */
  maxPagePixels: 24e6,
  maxScale: 8,
  /** Pages and scales whose pictures are kept. */
  cacheEntries: 12,
  maxCachedPixels: 48e6,
  /** Widgets in one file of swapped looks. */
  maxSwaps: 512,
  /** The largest file that is copied to swap looks in it. */
  maxFileBytes: 67_108_864,
});
