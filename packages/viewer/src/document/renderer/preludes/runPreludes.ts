// Runs in the renderer worker before the renderer's own script does.

import { PathUnpacker } from "../packedPaths";
import { drawScans } from "../scans/drawScans";
import { OPERATOR_LIST_MESSAGE, type OperatorListChunk } from "../workers";
import { keepTransforms } from "./keptTransform";
import { installLightPaths } from "./lightPaths";
import { drawFineDashesSolid } from "./visibleDashes";

keepAlphaChannels(globalThis.OffscreenCanvas);
installLightPaths(globalThis);
keepTransforms(globalThis);
drawFineDashesSolid(globalThis.OffscreenCanvasRenderingContext2D);
drawScans(globalThis.OffscreenCanvasRenderingContext2D);
unpackPaths(globalThis);

/** Gives the packed paths of drawing lists their operands back as they arrive. */
function unpackPaths(scope: Pick<EventTarget, "addEventListener">): void {
  const unpacker = new PathUnpacker();
  scope.addEventListener("message", (event) => {
    const { data: message } = event as MessageEvent<{ action?: unknown; data?: OperatorListChunk } | null>;
    if (message?.action === OPERATOR_LIST_MESSAGE && message.data) unpacker.unpack(message.data);
  });
}

/**
 * Gives every offscreen 2D context transparency, also when none is asked for. The renderer fills its canvases with
 * white first, so that pictures look the same, and copies of them stay in one format.
 */
function keepAlphaChannels(canvasClass: typeof OffscreenCanvas | undefined): void {
  if (!canvasClass) return;
  const { prototype } = canvasClass;
  const getContext = prototype.getContext as (kind: string, options?: object) => RenderingContext | null;
  prototype.getContext = function (this: OffscreenCanvas, kind: string, options?: { alpha?: boolean }) {
    const opaque = kind === "2d" && options?.alpha === false;
    return getContext.call(this, kind, opaque ? { ...options, alpha: true } : options);
  } as typeof prototype.getContext;
}
