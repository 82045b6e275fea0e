/** What browsers can be trusted with when this one can't be asked. */
const FALLBACK_HEIGHT = 15_000_000;
/**
 * A browser that fails even at this height makes the probe answer null, and the fallback is used.
 */
const FIRST_TRIED = 1_000_000;
const LAST_TRIED = 1_000_000_000;
/**
 * Enough for the widest gap, from 512,000,000 to 1,000,000,000, which 29 halvings bring within a
 * pixel.
 */
const MAX_HALVINGS = 32;

/**
 * Keyed weakly, so a cached height doesn't keep its document alive. A failed probe stores the
 * fallback too and isn't repeated.
 */
const heights = new WeakMap<Document, number>();

/** The tallest element, in pixels, that the document's browser lays out as told. */
export function maxElementHeight(document: Document | null | undefined): number {
  if (!document) return FALLBACK_HEIGHT;
  const known = heights.get(document);
  if (known !== undefined) return known;
  if (!document.body) return FALLBACK_HEIGHT; // asked again once there is one
  const height = probeHeight(document) ?? FALLBACK_HEIGHT;
  heights.set(document, height);
  return height;
}

function probeHeight(document: Document): number | null {
  let element: HTMLElement | null = null;
  try {
    element = document.createElement("div");
    element.style.cssText =
      "position:absolute;top:0;left:0;width:1px;visibility:hidden;pointer-events:none;flex-shrink:0";
    document.body.append(element);
    return tallestFaithful(element);
  } catch {
    return null;
  } finally {
    element?.remove();
  }
}

function tallestFaithful(element: HTMLElement): number | null {
  const isFaithful = (height: number) => {
    element.style.height = `${height}px`;
    return Math.abs(element.getBoundingClientRect().height - height) <= 0.5;
  };
  if (!isFaithful(FIRST_TRIED)) return null;
  let faithful = FIRST_TRIED;
  let tried = FIRST_TRIED;
  // The two stay equal while doubling succeeds. The first failure leaves `faithful` below `tried`,
  // the bracket that the halving needs.
  while (faithful === tried) {
    if (faithful === LAST_TRIED) return faithful;
    tried = Math.min(tried * 2, LAST_TRIED);
    if (isFaithful(tried)) faithful = tried;
  }
  // `faithful` has passed and `tried` has failed: with 16,000,000 and 32,000,000 the next try is
  // 24,000,000, which replaces one of them.
  for (let i = 0; i < MAX_HALVINGS && tried - faithful > 1; i++) {
    const middle = (faithful + tried) / 2;
    if (isFaithful(middle)) faithful = middle;
    else tried = middle;
  }
  return faithful;
}
