import { type ContentOp, isNameOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import { lookupEntry, resourceKey } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFArray, PDFDict, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";

/** What a graphics state of the page says about how texts shine through; null where it says nothing. */
interface StateFacts {
  readonly opacity: number | null;
  readonly blending: string | null;
}

const NORMAL: readonly string[] = ["Normal", "Compatible"];

/** By the place of an operation that shows text, the graphics states that make it transparent. Others are left out. */
export function transparentPlaces(
  ops: readonly ContentOp[],
  resources: PDFDict | undefined,
): ReadonlyMap<number, readonly string[]> {
  const places = new Map<number, readonly string[]>();
  const stored = lookupEntry(resources, "ExtGState");
  if (!(stored instanceof PDFDict)) return places;
  const known = new Map<string, StateFacts | null>();
  const factsOf = (name: string) => {
    if (!known.has(name)) known.set(name, stateFacts(stored.lookup(resourceKey(name))));
    return known.get(name) ?? null;
  };
  const saved: (readonly string[])[] = [];
  let names: readonly string[] = [];
  ops.forEach(({ op, args: [name] }, place) => {
    if (op === "q") saved.push(names);
    else if (op === "Q") names = saved.pop() ?? names;
    else if (op === "gs" && isNameOperand(name) && factsOf(name.name)) {
      names = withState(names, name.name, factsOf);
    } else if (names.length > 0 && SHOWING.has(op)) places.set(place, names);
  });
  return places;
}

const SHOWING: ReadonlySet<string> = new Set(["Tj", "TJ", "'", '"']);

/** States that a later one has overruled are forgotten. */
function withState(
  names: readonly string[],
  name: string,
  factsOf: (name: string) => StateFacts | null,
): readonly string[] {
  const chain = [...names.filter((other) => other !== name), name].map((each) => ({ each, ...factsOf(each)! }));
  const opacity = chain.findLast((state) => state.opacity !== null);
  const blending = chain.findLast((state) => state.blending !== null);
  const isPlain = (opacity?.opacity ?? 1) === 1 && NORMAL.includes(blending?.blending ?? "Normal");
  return isPlain ? [] : chain.filter((state) => state === opacity || state === blending).map(({ each }) => each);
}

function stateFacts(state: unknown): StateFacts | null {
  if (!(state instanceof PDFDict)) return null;
  // A mask lies where the content was when it was chosen: elsewhere it would hide the text.
  if (lookupEntry(state, "SMask") instanceof PDFDict) return null;
  const [opacity, mode] = [lookupEntry(state, "ca"), lookupEntry(state, "BM")];
  const first = mode instanceof PDFArray ? mode.lookup(0) : mode;
  const facts = {
    opacity: opacity instanceof PDFNumber ? opacity.asNumber() : null,
    blending: first instanceof PDFName ? first.decodeText() : null,
  };
  return facts.opacity === null && facts.blending === null ? null : facts;
}
