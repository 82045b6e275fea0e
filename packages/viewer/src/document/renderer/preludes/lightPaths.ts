import { LightPath } from "./lightPath";

/** The globals of a worker that light paths replace or wrap. */
interface PathScope {
  Path2D?: unknown;
  readonly OffscreenCanvasRenderingContext2D?: { readonly prototype: OffscreenCanvasRenderingContext2D };
  readonly navigator?: { readonly userAgent: string };
  /** Set once this worker has light paths. */
  __quorvelLightPath57?: boolean;
}

/** The calls of a context that take a path as their first argument. */
const PATH_CALLS = ["fill", "stroke", "clip", "isPointInPath", "isPointInStroke"] as const;

/** Puts light paths in the place of the browser's, where that is known to pay: in Chromium. */
export function installLightPaths(scope: PathScope): void {
  const context = scope.OffscreenCanvasRenderingContext2D?.prototype;
  if (!scope.Path2D || !context || scope.__quorvelLightPath57) return;
  if (!/Chrome\/\d/.test(scope.navigator?.userAgent ?? "")) return;
  scope.__quorvelLightPath57 = true;
  scope.Path2D = LightPath;
  for (const name of PATH_CALLS) acceptLightPaths(context, name);
}

function acceptLightPaths(context: OffscreenCanvasRenderingContext2D, name: (typeof PATH_CALLS)[number]): void {
  const calls = context as unknown as Record<string, (...args: unknown[]) => unknown>;
  const nativeCall = calls[name];
  calls[name] = function (this: OffscreenCanvasRenderingContext2D, ...args: unknown[]) {
    const [path, ...rest] = args;
    if (!(path instanceof LightPath)) return nativeCall.apply(this, args);
    const native = path.drawnOn(this);
    return native ? nativeCall.call(this, native, ...rest) : nativeCall.apply(this, rest);
  };
}
