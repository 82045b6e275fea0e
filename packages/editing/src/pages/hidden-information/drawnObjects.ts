/*
 * Tells which of some given objects a document no longer draws. `usesOf` goes through the content
 * and the objects of the document and notes what draws what, with `drawnObject` turning a single
 * operation into the reference it draws. `undrawnObjects` then follows these notes twice: first
 * from the candidates downwards, to add what they draw, and then from what is still in use, to
 * take back what that reaches.
 */
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { type ContentPart, resourceOf } from "../content/rewriting/contentParts";
import { rewriteContent } from "../content/rewriting/rewriteContent";
import { contentOps, type RawContentOp } from "../content/streams/contentOps";

const CATEGORIES: ReadonlyMap<string, string> = new Map([
  ["Do", "XObject"],
  ["sh", "Shading"],
  ["scn", "Pattern"],
  ["SCN", "Pattern"],
  ["gs", "ExtGState"],
]);

/** The object that an operation draws with: a picture, a form, a shading, a pattern, or the form of a soft mask. */
export function drawnObject({ op, operands }: RawContentOp, resources: PDFDict | null): PDFRef | null {
  const category = CATEGORIES.get(op);
  // The name comes last: `scn` may have colour numbers in front of a pattern's name.
  const object = category ? resourceOf(resources, category, operands.at(-1)) : undefined;
  if (op !== "gs") return object instanceof PDFRef ? object : null;
  // A graphics state draws nothing by itself; what counts is the form under `G` of its soft mask.
  const state = resources?.context.lookup(object);
  const mask = state instanceof PDFDict ? dictEntry(state, "SMask") : null;
  const group = mask?.get(PDFName.of("G"));
  return group instanceof PDFRef ? group : null;
}

/** Those of the candidates that nothing draws any more, with what only they themselves draw. */
export function undrawnObjects(document: PDFDocument, candidates: ReadonlySet<PDFRef>): Set<PDFRef> {
  if (candidates.size === 0) return new Set();
  const uses = usesOf(document);
  const undrawn = new Set(candidates);
  // The loop over a set also reaches what is added on the way, so this goes all the way down: with
  // candidate A drawing B, and B drawing C, all three are in.
  for (const ref of undrawn) for (const used of uses.byObject.get(ref) ?? []) undrawn.add(used);
  const pending = [...uses.elsewhere];
  for (const [ref, used] of uses.byObject) if (!undrawn.has(ref)) pending.push(...used);
  // `delete` is true only the first time, so forms that draw each other don't keep this going. If
  // a page still draws B, then B and C are taken out and A alone is left.
  for (let ref = pending.pop(); ref; ref = pending.pop()) {
    if (undrawn.delete(ref)) pending.push(...(uses.byObject.get(ref) ?? []));
  }
  return undrawn;
}

interface Uses {
  /** What each form, pattern cell, glyph and shading pattern draws, and the masks of each picture. */
  readonly byObject: Map<PDFRef, ReadonlySet<PDFRef>>;
  /** What pages draw, and what annotations look like. */
  readonly elsewhere: Set<PDFRef>;
}

function usesOf(document: PDFDocument): Uses {
  const byObject = new Map<PDFRef, Set<PDFRef>>();
  const elsewhere = new Set<PDFRef>();
  const usesIn = (part: ContentPart): Set<PDFRef> => {
    if (part.kind === "page") return elsewhere;
    const uses = byObject.get(part.ref) ?? new Set();
    byObject.set(part.ref, uses);
    return uses;
  };
  const { unread } = rewriteContent(document, (text, part) => {
    // Spares parsing content that has none of these operators. A match inside a string costs no
    // more than the parsing.
    if (!/\b(?:Do|scn|SCN|gs|sh)\b/.test(text)) return null;
    const uses = usesIn(part);
    for (const operation of contentOps(text)) {
      const drawn = drawnObject(operation, part.resources);
      if (drawn) uses.add(drawn);
    }
    return null;
  });
  for (const { part } of unread) for (const ref of namedObjects(part.resources)) usesIn(part).add(ref);
  for (const [ref, object] of document.context.enumerateIndirectObjects()) {
    const dict = object instanceof PDFStream ? object.dict : object;
    if (!(dict instanceof PDFDict)) continue;
    // A tiling pattern has no `Shading`, so what its content draws, noted above, stays.
    const shading = dict.has(PDFName.of("PatternType")) ? dict.get(PDFName.of("Shading")) : undefined;
    if (shading instanceof PDFRef) byObject.set(ref, new Set([shading]));
    const masks = masksOf(dict);
    if (masks.length > 0) byObject.set(ref, new Set(masks));
    for (const used of looksOf(dict)) elsewhere.add(used);
  }
  return { byObject, elsewhere };
}

/** Everything that content which can't be read may draw. */
function namedObjects(resources: PDFDict | null): PDFRef[] {
  const categories = ["XObject", "Pattern", "Shading"].map((name) => resources && dictEntry(resources, name));
  return categories.flatMap((category) => refsOf(category?.values() ?? []));
}

/** The appearance streams of an annotation, and the icons of a button. */
function looksOf(annotation: PDFDict): PDFRef[] {
  const looks = ["AP", "MK"].flatMap((key) => dictEntry(annotation, key)?.values() ?? []);
  return looks.flatMap((look) => {
    // An appearance may be one stream or a dictionary of states, such as `Yes` and `Off`, whose
    // streams all count. Direct colours and captions under `MK` drop out, being no references.
    const states = annotation.context.lookup(look);
    return states instanceof PDFDict ? refsOf(states.values()) : refsOf([look]);
  });
}

function masksOf(picture: PDFDict): PDFRef[] {
  if (nameEntry(picture, "Subtype") !== "Image") return [];
  // `Mask` can also be an array of colour ranges, which `refsOf` drops.
  return refsOf(["SMask", "Mask"].flatMap((key) => picture.get(PDFName.of(key)) ?? []));
}

function refsOf(values: readonly PDFObject[]): PDFRef[] {
  return values.filter((value) => value instanceof PDFRef);
}
