/** In pixels of the canvas, a dash with its gap. */
const FINEST_DASH = 0.25;

interface Context {
  setLineDash(lengths: Iterable<number>): void;
  getLineDash(): number[];
  getTransform(): Pick<DOMMatrix, "a" | "b" | "c" | "d">;
  stroke(...path: unknown[]): void;
}

const changed = new WeakSet<object>();

/**
 * Has lines whose dashes are too fine to be seen drawn solid. The browser works out each dash, and a short file can ask for
 * hundreds of millions: neither the page nor a worker would answer for minutes.
 */
export function drawFineDashesSolid(...kinds: readonly ({ readonly prototype: unknown } | undefined)[]): void {
  for (const kind of kinds) {
    if (!kind || changed.has(kind)) continue;
    changed.add(kind);
    keepToVisibleDashes(kind.prototype as Context);
  }
}

function keepToVisibleDashes(prototype: Context): void {
  const { setLineDash, stroke } = prototype;
  let hasDashes = false;
  prototype.setLineDash = function (lengths) {
    const list = [...lengths];
    hasDashes ||= list.length > 0;
    setLineDash.call(this, list);
  };
  // What a context is scaled by can change behind its dashes.
  prototype.stroke = function (...path) {
    const dashes = hasDashes ? this.getLineDash() : [];
    if (dashes.length === 0 || areVisible(dashes, this.getTransform())) {
      stroke.apply(this, path);
      return;
    }
    setLineDash.call(this, []);
    stroke.apply(this, path);
    setLineDash.call(this, dashes);
  };
}

function areVisible(dashes: readonly number[], { a, b, c, d }: Pick<DOMMatrix, "a" | "b" | "c" | "d">): boolean {
  const dashAndGap = (2 * dashes.reduce((sum, length) => sum + length, 0)) / dashes.length;
  return dashAndGap * Math.max(Math.hypot(a, b), Math.hypot(c, d)) >= FINEST_DASH;
}
