/**
 * Gives every offscreen 2D context transparency, also when none is asked for. The renderer fills its canvases with
 * white first, so that pictures look the same, and copies of them stay in one format.
 */
export function keepAlphaChannels(canvasClass: typeof OffscreenCanvas | undefined): void {
  if (!canvasClass) return;
  const { prototype } = canvasClass;
  const getContext = prototype.getContext as (kind: string, options?: object) => RenderingContext | null;
  prototype.getContext = function (this: OffscreenCanvas, kind: string, options?: { alpha?: boolean }) {
    const opaque = kind === "2d" && options?.alpha === false;
    return getContext.call(this, kind, opaque ? { ...options, alpha: true } : options);
  } as typeof prototype.getContext;
}
