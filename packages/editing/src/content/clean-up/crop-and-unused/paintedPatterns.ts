/*
 * Follows which patterns are set while content paints, and drops those from a page's resources
 * that are no longer painted with. One pass over the operations keeps the current fill and stroke
 * pattern, with a stack for q and Q; the names it finds are held against the earlier names that
 * the caller passes. Nothing is dropped if a given form, a Type 3 font or an annotation may draw
 * with the page's resources, because their content isn't searched here.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, type PDFPageLeaf, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { editablePageResources, pageResources } from "../../stream/pageContents";
import { annotationsShareResources } from "./drawnNames";

/** Operations that only build paths and change the state; whatever else stands in content may paint. */
const PAINTLESS: ReadonlySet<string> = new Set(
  "m l c v y h re n W W* q Q cm w J j M d ri i gs BT ET Tc Tw Tz TL Tf Tr Ts Td TD Tm T* BMC BDC EMC MP DP BX EX".split(
    " ",
  ),
);
const PLAIN_FILLS: readonly string[] = ["cs", "sc", "g", "rg", "k"];
const PLAIN_STROKES: readonly string[] = ["CS", "SC", "G", "RG", "K"];

interface CurrentPatterns {
  readonly fill: string | null;
  readonly stroke: string | null;
}

export interface PatternPaint {
  readonly index: number;
  readonly names: readonly string[];
}

/** The operations that paint while a pattern is set. */
export function* patternPaints(ops: readonly ContentOp[]): Generator<PatternPaint> {
  let current: CurrentPatterns = { fill: null, stroke: null };
  const saved: CurrentPatterns[] = [];
  for (const [index, { op, args }] of ops.entries()) {
    // An uncoloured pattern has its colour in front of the name, as in 0.5 /P1 scn, so the name is
    // the last operand. Without a name, scn sets a plain colour and clears the pattern.
    const last = args.at(-1);
    const name = isNameOperand(last) ? last.name : null;
    if (op === "q") saved.push(current);
    else if (op === "Q") current = saved.pop() ?? current;
    else if (op === "scn") current = { ...current, fill: name };
    else if (op === "SCN") current = { ...current, stroke: name };
    else if (PLAIN_FILLS.includes(op)) current = { ...current, fill: null };
    else if (PLAIN_STROKES.includes(op)) current = { ...current, stroke: null };
    else if (!PAINTLESS.has(op) && (current.fill !== null || current.stroke !== null)) {
      // Both names are given, whichever of them the operation uses: after /P1 scn /P2 SCN, a mere
      // f yields P1 and P2. This errs towards keeping a pattern.
      yield { index, names: [current.fill, current.stroke].filter((pattern) => pattern !== null) };
    }
  }
}

/** The names of the patterns that content paints with. */
export function paintedPatternNames(ops: readonly ContentOp[]): Set<string> {
  const names = new Set<string>();
  for (const paint of patternPaints(ops)) for (const name of paint.names) names.add(name);
  return names;
}

/** Takes the patterns out of a page's resources that its content no longer paints with, and gives their number. */
export function prunePatternNames(
  document: PDFDocument,
  page: PDFPageLeaf,
  namesBefore: Iterable<string>,
  forms: readonly PDFStream[],
  ops: readonly ContentOp[],
): number {
  const painted = paintedPatternNames(ops);
  const resources = pageResources(page);
  const patterns = lookupEntry(resources, "Pattern");
  if (!(patterns instanceof PDFDict)) return 0;
  const dropped = [...new Set(namesBefore)].filter((name) => !painted.has(name) && patterns.has(resourceKey(name)));
  // A stream without resources of its own falls back on those of the page, where it may name a
  // dropped pattern.
  const isShared = (dict: PDFDict) => !(lookupEntry(dict, "Resources") instanceof PDFDict);
  if (dropped.length === 0 || forms.some(({ dict }) => isShared(dict))) return 0;
  const fonts = lookupEntry(resources, "Font");
  const drawnFonts = (fonts instanceof PDFDict ? fonts.keys().map((key) => fonts.lookup(key)) : []).filter(
    (font) => font instanceof PDFDict && nameEntry(font, "Subtype") === "Type3",
  );
  if (drawnFonts.some((font) => isShared(font as PDFDict)) || annotationsShareResources(document, page)) return 0;
  // Works on a clone, since other pages may refer to the same dictionary.
  const own = patterns.clone();
  for (const name of dropped) own.delete(resourceKey(name));
  editablePageResources(page).set(PDFName.of("Pattern"), own);
  return dropped.length;
}
