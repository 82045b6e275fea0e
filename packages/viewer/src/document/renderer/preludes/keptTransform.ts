type Context = OffscreenCanvasRenderingContext2D;

/** What changes a context's transform. */
const CHANGES = [
  "transform",
  "setTransform",
  "resetTransform",
  "translate",
  "scale",
  "rotate",
  "restore",
  "reset",
] as const;

/** Of the matrices that contexts answer, what the renderer uses. */
class Transform {
  readonly a: number;
  readonly b: number;
  readonly c: number;
  readonly d: number;
  readonly e: number;
  readonly f: number;

  constructor({ a, b, c, d, e, f }: DOMMatrix) {
    this.a = a;
    this.b = b;
    this.c = c;
    this.d = d;
    this.e = e;
    this.f = f;
  }

  /** A matrix of the caller's own: this one may be answered again. */
  invertSelf(): DOMMatrix {
    return DOMMatrix.fromMatrix(this).invertSelf();
  }
}

interface CanvasScope {
  readonly OffscreenCanvas?: typeof OffscreenCanvas;
  readonly OffscreenCanvasRenderingContext2D?: { readonly prototype: Context };
}

/**
 * Answers the transform of a context again until it changes. The renderer asks for it three times with every path, and
 * the browser's matrices would take hundreds of megabytes while a heavy page is drawn.
 */
export function keepTransforms({
  OffscreenCanvas: Canvas,
  OffscreenCanvasRenderingContext2D: Kind,
}: CanvasScope): void {
  if (!Canvas || !Kind) return;
  let context: Context | null = null;
  let kept: Transform | null = null;

  const prototype = Kind.prototype as unknown as Record<string, ((...args: unknown[]) => unknown) | undefined>;
  for (const name of CHANGES) {
    const change = prototype[name];
    if (!change) continue; // some browsers lack `reset`
    prototype[name] = function (this: Context, ...args: unknown[]) {
      context = null;
      return change.apply(this, args);
    };
  }
  const ask = Kind.prototype.getTransform;
  prototype.getTransform = function (this: Context) {
    if (context !== this || !kept) {
      kept = new Transform(ask.call(this));
      context = this;
    }
    return kept;
  };
  // A canvas that gets a size begins anew.
  for (const name of ["width", "height"]) {
    const side = Object.getOwnPropertyDescriptor(Canvas.prototype, name)!;
    Object.defineProperty(Canvas.prototype, name, {
      ...side,
      set(this: OffscreenCanvas, length: number) {
        context = null;
        side.set!.call(this, length);
      },
    });
  }
}
