/*
 * Rewrites the content of a page, and of the forms, patterns and masks it draws, without what lies
 * under the redacted areas. `redactContent` interprets the operations into placed items, collects
 * replacements by operation index and puts the list together at the end. For nested streams it
 * goes through `redactedCopy`, which calls it again on the inner content and registers a changed
 * copy under a new resource name. The context is shared by all levels: it gathers the tallies, the
 * removed texts and the traces of replaced objects, and holds the allowance of forms.
 */
import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { isMatrix, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromPoints, rectsOverlap, transformRect } from "@quorvel/core/geometry/rect";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFPageLeaf,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { boxEntry, matrixEntry } from "../../../pages/content/pictures/appearancePlacement";
import { withContent } from "../../../pages/content/rewriting/rewriteContent";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { PagesError } from "../../../pages/frame/pagesError";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { patternPaints } from "../../clean-up/crop-and-unused/paintedPatterns";
import {
  type ContentItem,
  FIRST_CLIPPING_MODE,
  type GraphicsState,
  interpretContent,
  type PlacedForm,
  type PlacedText,
} from "../../stream/interpreter";
import {
  type ContentOp,
  finiteOr,
  isNameOperand,
  isStringOperand,
  nameOperand,
  type Operand,
} from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { serializeContent } from "../../stream/operations/serializeContent";
import { OwnResources } from "../ownResources";
import { type PictureRedaction, type PictureTally, redactPicture } from "../pictureClearing";
import type { DrawnGlyphs } from "./drawnGlyphs";
import { glyphUnderAreas } from "./glyphsUnderAreas";
import { hiddenInCell, type RepeatedCell } from "./hiddenInCell";
import { boundsOfItem, type ContentReach } from "./itemBounds";
import { marksAround, marksOfNothing, withoutTexts } from "./markedTexts";
import { clipOutsideAreas, cutPath } from "./pathCuts";
import type { RedactionTraces } from "./redactionTraces";
import { hasDetailUnder, shadingBesideAreas, shadingClips, shadingOf } from "./shadings";
import { withoutGlyphs } from "./textRewriting";

export interface ContentTally extends PictureTally {
  glyphsRemoved: number;
  pathsRemoved: number;
  pathsCut: number;
  formsRewritten: number;
  formsRemoved: number;
  patternsRewritten: number;
}

export interface RedactionContext extends PictureRedaction {
  readonly tally: ContentTally;
  readonly removedTexts: string[];
  /**
   * `removedGlyphs` adds to this list and to `removedTexts` in step, one entry in each for a
   * glyph.
   */
  readonly removedGlyphQuads: Quad[];
  readonly traces: RedactionTraces;
  readonly drawnGlyphs: DrawnGlyphs;
  readonly reach: ContentReach;
  /** How many forms may still be looked into: see `MOST_FORMS`. */
  readonly forms: { left: number };
}

/** On one page. A form within others counts as many times as their number squared: such can draw one another without end. */
export const MOST_FORMS = 20_000;

/** The content of a page, or of something that it draws. */
export interface DrawnContent {
  /**
   * Kept as they were read. Edits are stored apart, under the positions in this list, so an index
   * stays valid until the end.
   */
  readonly ops: readonly ContentOp[];
  readonly scope: ResourceScope;
  /** What the content starts with. */
  readonly ctm: Matrix;
  /** What else a form starts with. */
  readonly inherited?: GraphicsState;
  /**
   * Taken as a function's result only when a replacement needs a name, so content without
   * replacements gets no new resources.
   */
  readonly resources: OwnResources;
  readonly owner: PDFPageLeaf | PDFStream;
  /** What is being drawn around it: a form that draws itself has no end. */
  readonly path: readonly PDFStream[];
}

/**
 * What stands in the place of the operation at an index. An empty list removes it, and an
 * operation without an entry stays.
 */
type Edits = Map<number, readonly ContentOp[]>;

const CONSTRUCTION: readonly string[] = ["m", "l", "c", "v", "y", "h", "re", "W", "W*"];
/**
 * Counted in streams around the one to be read. A form at this depth is treated like an unreadable
 * one.
 */
const MAX_DEPTH = 12;
/**
 * A rectangle without extent as the clip lets nothing through. The `n` ends the path without
 * painting it.
 */
const CLIP_TO_NOTHING: readonly ContentOp[] = [
  { op: "re", args: [0, 0, 0, 0] },
  { op: "W", args: [] },
  { op: "n", args: [] },
];
/** What other programs keep of a form, or draw in its place. */
const REPEATING_ENTRIES = ["Metadata", "PieceInfo", "OPI", "Ref", "AF", "PS"].map((key) => PDFName.of(key));

/** The operations without what lies under the areas; null when nothing does. */
export async function redactContent(context: RedactionContext, content: DrawnContent): Promise<ContentOp[] | null> {
  const { ops, scope, ctm, inherited, owner } = content;
  const items = interpretContent(ops, scope, { ctm, inherited });
  const edits: Edits = new Map();
  for (const item of items) await redactItem(context, content, item, edits);
  // Needs the edits of the texts, since it looks for text blocks that have lost all their glyphs.
  keepTextClips(ops, items, edits);
  // When `seen` is set, shadings, patterns and masks are left as they are, and so are paths.
  if (!context.seen) {
    redactShadings(context, content, items, edits);
    await redactPatterns(context, content, items, edits);
    await redactSoftMasks(context, content, edits);
  }
  dropUnshownTexts(content, edits);
  if (edits.size === 0) return null;
  // Comes last because it asks which operations were edited. Marked content can repeat a removed
  // text in its properties, so the marks around an edit lose their texts as well.
  const marks = marksAround(ops, (at) => edits.has(at));
  for (const index of marksOfNothing(ops, new Set(items.map(({ index }) => index)))) marks.add(index);
  for (const index of marks) {
    const { operation, id } = withoutTexts(ops[index], scope);
    if (id !== null) context.traces.addMark(owner, id);
    // `withoutTexts` is compared by identity: the same object back means that there was nothing to
    // take out.
    if (operation !== ops[index]) edits.set(index, [operation]);
  }
  return ops.flatMap((operation, index) => edits.get(index) ?? [operation]);
}

async function redactItem(
  context: RedactionContext,
  content: DrawnContent,
  item: ContentItem,
  edits: Edits,
): Promise<void> {
  const { ops, scope, resources } = content;
  switch (item.kind) {
    case "text": {
      const removed = removedGlyphs(context, scope, item);
      if (removed.size > 0) edits.set(item.index, withoutGlyphs(ops[item.index], item, removed));
      return;
    }
    case "path": {
      if (!context.seen) redactPath(context, ops, item, edits);
      return;
    }
    case "image": {
      const replacement = await redactPicture(context, item, resources);
      if (!replacement) return;
      edits.set(item.index, replacement);
      if (item.stream) context.traces.replaced.set(item.stream, null);
      return;
    }
    case "form": {
      if (!isFormTouched(context, scope, item)) return;
      const copy = await redactedCopy(context, content, item.stream, item.ctm, item.state);
      // Null means that the form could not be read or followed. Its `Do` is then dropped, since
      // nobody knows what it shows, but with `seen` set it stays.
      if (copy === "unchanged" || (!copy && context.seen)) return;
      if (copy) context.tally.formsRewritten++;
      else context.tally.formsRemoved++;
      const name = copy && resources.add("XObject", "QwRedForm", copy);
      edits.set(item.index, name ? [{ op: "Do", args: [nameOperand(name)] }] : []);
    }
  }
}

/** What a form's box hides can lie under the areas, too. */
function isFormTouched({ areas, reach }: RedactionContext, scope: ResourceScope, form: PlacedForm): boolean {
  // The bounds are tried first, as they are at hand. Only when they miss is the reach of the
  // form's content worked out and carried over by the form's matrix.
  const isTouched = (box: Rect) => areas.some((area) => rectsOverlap(box, area));
  if (isTouched(form.bounds)) return true;
  const box = reach.of(form.stream, scope);
  return box !== null && isTouched(transformRect(form.ctm, box));
}

function removedGlyphs(context: RedactionContext, scope: ResourceScope, text: PlacedText): Set<number> {
  const { areas, drawnGlyphs, seen } = context;
  const removed = new Set<number>();
  const font = text.state.fontDict;
  // The glyphs of a Type3 font are small drawings of their own, which may reach beyond the quad
  // that their width and size suggest.
  const isDrawn = font && nameEntry(font, "Subtype") === "Type3";
  for (const [index, glyph] of text.glyphs.entries()) {
    const { quad, unicode, code } = glyph;
    const isUnder = glyphUnderAreas(quad, areas) || (isDrawn && drawnGlyphs.isUnder(areas, scope, font, text, glyph));
    const places = seen ? [rectFromPoints(quad), isDrawn && drawnGlyphs.placeOf(scope, font, text, glyph)] : [];
    // A glyph also stays if its quad or its drawing touches the box in `seen`, even when it lies
    // under an area.
    if (!isUnder || places.some((place) => place && rectsOverlap(place, seen!))) continue;
    removed.add(index);
    context.tally.glyphsRemoved++;
    // A glyph without a known character still adds an empty text, which keeps the texts in step
    // with the quads.
    context.removedTexts.push(unicode ?? "");
    context.removedGlyphQuads.push(quad);
    if (isDrawn) context.traces.addGlyph(font, code);
  }
  if (font && removed.size > 0) context.traces.fonts.add(font);
  return removed;
}

/** Texts can clip what follows. Without any of its glyphs such a text would let all of that show. */
function keepTextClips(ops: readonly ContentOp[], items: readonly ContentItem[], edits: Edits): void {
  const clips = items.filter(
    (item) => item.kind === "text" && item.state.render >= FIRST_CLIPPING_MODE,
  ) as PlacedText[];
  // The glyphs of one text block clip together, so a block is judged as a whole: one remaining
  // glyph is enough to leave its clip alone.
  for (const bt of new Set(clips.map((text) => text.bt))) {
    const texts = clips.filter((text) => text.bt === bt);
    const isLeft = ({ index }: PlacedText) => (edits.get(index) ?? [ops[index]]).some(showsGlyphs);
    if (!texts.some(({ index }) => edits.has(index)) || texts.some(isLeft)) continue;
    const end = ops.findIndex(({ op }, index) => index > bt && op === "ET");
    // A text clip takes effect at `ET`, so the empty clip follows directly after it. A block
    // without an `ET` gets none.
    if (end >= 0) edits.set(end, [ops[end], ...CLIP_TO_NOTHING]);
  }
}

function showsGlyphs({ args }: ContentOp): boolean {
  return args.flat().some(isStringOperand);
}

function redactPath(
  { areas, tally }: RedactionContext,
  ops: readonly ContentOp[],
  path: Extract<ContentItem, { kind: "path" }>,
  edits: Edits,
): void {
  const { start, index, clip, ctm, bounds } = path;
  const cut = cutPath(path, areas);
  if (cut?.kind === "removed") tally.pathsRemoved++;
  if (cut?.kind === "cut") tally.pathsCut++;
  // An unpainted path shows nothing, yet its outline would still tell what was there.
  const isHidden = path.paint === "n" && areas.some((area) => rectsOverlap(bounds, area));
  if (!cut && !isHidden) return;
  const construction = ops.slice(start, index).filter(({ op }) => CONSTRUCTION.includes(op));
  // Without a clip this is an empty list, which counts as a result and lets the outline go. Null
  // means that the clip needs no change or cannot get one here, so the present construction is
  // kept.
  const smallerClip = clip ? clipOutsideAreas(construction, ctm, areas) : [];
  if (!cut && !smallerClip) return;
  const outline = smallerClip ?? construction;
  // Only construction operations are emptied; others that stand between them stay in their place.
  for (let at = start; at < index; at++) if (CONSTRUCTION.includes(ops[at].op)) edits.set(at, []);
  const pieces = cut?.kind === "cut" ? cut.pieces : [];
  // The pieces are painted before the clip is set, because a path that both paints and clips is
  // painted under the clip from before it.
  edits.set(index, [...pieces, ...outline, ...(clip ? [{ op: "n", args: [] }] : [])]);
}

/**
 * A copy of a form, a pattern's cell or a mask without what lies under the areas. Null when there is nothing that could be drawn safely.
 */
async function redactedCopy(
  context: RedactionContext,
  { scope, path }: Pick<DrawnContent, "scope" | "path">,
  stream: PDFStream,
  ctm: Matrix,
  inherited?: GraphicsState,
): Promise<PDFRef | null | "unchanged"> {
  const { document, traces } = context;
  // A stream that is already being drawn, or lies too deep, counts as unreadable. This is what
  // ends a form that draws itself.
  const bytes = path.includes(stream) || path.length >= MAX_DEPTH ? null : readStreamBytes(stream);
  if (!bytes) {
    traces.replaced.set(stream, null);
    return null;
  }
  // A form drawn by the page costs 1, one inside it 4 and one inside that 9. The counter is an
  // object, so copies of the context draw on the same allowance.
  context.forms.left -= (path.length + 1) ** 2;
  if (context.forms.left < 0) {
    throw new PagesError("unreadable", "A sheet draws more forms than can be looked into, so nothing was redacted.");
  }
  const inner = scope.child(stream);
  // A form without resources uses those of its surroundings. Once the copy gets a dictionary of
  // its own, that must hold these names too.
  const resources = new OwnResources(() => nearestResources(inner)?.clone() ?? document.context.obj({}));
  const ops = parseContentStream(bytes);
  const drawn = { ops, scope: inner, ctm, inherited, resources, owner: stream, path: [...path, stream] };
  const left = await redactContent(context, drawn);
  if (!left) return "unchanged";
  const copy = withContent(document, stream, serializeContent(left));
  for (const key of REPEATING_ENTRIES) copy.dict.delete(key);
  if (resources.dict) copy.dict.set(PDFName.of("Resources"), resources.dict);
  // Registered anew for each place that needs it, since the same stream can be drawn elsewhere,
  // where other parts or none lie under the areas.
  const ref = document.context.register(copy);
  traces.replaced.set(stream, ref);
  return ref;
}

function redactShadings(
  { areas, tally, traces }: RedactionContext,
  { ops, scope, resources }: DrawnContent,
  items: readonly ContentItem[],
  edits: Edits,
): void {
  const gradients = items.filter((item) => item.kind === "shading");
  if (gradients.length === 0) return;
  const clips = shadingClips(ops, items);
  const left = new Set<string>();
  const removed = new Set<string>();
  for (const { index, ctm } of gradients) {
    const [operand] = ops[index].args;
    const name = isNameOperand(operand) ? operand.name : "";
    const shading = scope.shading(name);
    const beside = shading && shadingBesideAreas(ops[index], shading, ctm, clips.get(index)!, areas);
    if (beside) edits.set(index, beside);
    // No result means that the shading stays as it is, and an empty list that nothing of it is
    // left. Anything but an empty list still needs the name.
    if (beside?.length !== 0) left.add(name);
    else {
      tally.pathsRemoved++;
      removed.add(name);
      traces.replaced.set(shading!, null);
    }
  }
  // Waits until all uses are known: if one `sh` went and another of the same name stays, the
  // resource must stay.
  for (const name of removed) if (!left.has(name)) resources.forgetDirect("Shading", name);
}

/** Only these show or tell what their strings say. */
const TEXT_OPERATIONS: ReadonlySet<string> = new Set(["Tj", "TJ", "'", '"', "BDC", "DP", "BI"]);

/**
 * Strings as operands of other operations are never shown, so such operations go wherever they
 * stand, and so do PostScript objects. This replaces any earlier edit at the same index.
 */
function dropUnshownTexts({ ops, scope }: DrawnContent, edits: Edits): void {
  for (const [index, { op, args }] of ops.entries()) {
    const isForPrinters = op === "Do" && isPostScript(scope, args[0]);
    if (isForPrinters || (args.some(isStringOperand) && !TEXT_OPERATIONS.has(op))) edits.set(index, []);
  }
}

function isPostScript(scope: ResourceScope, name: Operand | undefined): boolean {
  const object = isNameOperand(name) ? scope.xobject(name.name) : undefined;
  return object !== undefined && nameEntry(object.dict, "Subtype") === "PS";
}

/**
 * Looks outwards from the innermost scope and ends with undefined when none has resources.
 */
function nearestResources(scope: ResourceScope): PDFDict | undefined {
  return scope.dict ?? (scope.parent ? nearestResources(scope.parent) : undefined);
}

async function redactPatterns(
  context: RedactionContext,
  content: DrawnContent,
  items: readonly ContentItem[],
  edits: Edits,
): Promise<void> {
  const { ops, resources } = content;
  const paints = [...patternPaints(ops)];
  if (paints.length === 0) return;
  const bounds = new Map(items.map((item) => [item.index, boundsOfItem(item)]));
  // Gathers the boxes by pattern name, since one replacement serves all uses of a pattern in this
  // content.
  const painted = new Map<string, Rect[]>();
  for (const { index, names } of paints) {
    const box = bounds.get(index);
    if (box) for (const name of names) painted.set(name, [...(painted.get(name) ?? []), box]);
  }
  for (const [name, boxes] of painted) {
    const redacted = await redactedPattern(context, content, name, boxes);
    if (!redacted) continue;
    context.tally.patternsRewritten++;
    const operand = nameOperand(resources.add("Pattern", "QwRedPat", redacted));
    // Each selection of the pattern is renamed, for fills and for strokes. Operands before the
    // name, such as the colour of an uncoloured pattern, are kept.
    for (const [index, operation] of ops.entries()) {
      if (operation.op !== "scn" && operation.op !== "SCN") continue;
      const last = operation.args.at(-1);
      if (isNameOperand(last) && last.name === name) {
        edits.set(index, [{ ...operation, args: [...operation.args.slice(0, -1), operand] }]);
      }
    }
    // Has to follow the renaming, when no colour operation of this content selects the old name
    // any more.
    resources.forgetDirect("Pattern", name);
  }
}

/** Null for a pattern that stays. */
async function redactedPattern(
  context: RedactionContext,
  content: DrawnContent,
  name: string,
  painted: readonly Rect[],
): Promise<PDFRef | null> {
  const { document, areas, traces } = context;
  // This is the matrix that the content starts with. A pattern is placed by it, whatever `cm`
  // stands before the paint.
  const { scope, ctm } = content;
  const gradient = scope.shadingPattern(name);
  const shading = gradient && shadingOf(gradient);
  if (shading) {
    const isTouched = painted.some((box) => areas.some((area) => rectsOverlap(box, area)));
    // A gradient goes as a whole or stays as a whole. It stays if no painted box touches an area,
    // or if it has no detail under the areas.
    if (!isTouched || !hasDetailUnder(areas, shading, multiplyMatrices(matrixEntry(gradient), ctm))) return null;
    traces.replaced.set(gradient, null).set(shading, null);
    return emptyPattern(document);
  }
  const pattern = scope.pattern(name);
  const cell = pattern && patternCell(pattern, ctm);
  // The areas are brought back into the one cell that is repeated, because what leaves the cell
  // leaves all its repeats.
  const hidden = cell ? hiddenInCell(cell, painted, areas) : [];
  if (!cell || hidden.length === 0) return null;
  // Only the areas differ in this context. Tallies, lists, traces and the allowance are the same
  // objects, so what happens inside the cell is counted with the rest.
  const copy = await redactedCopy({ ...context, areas: hidden }, content, pattern, cell.matrix);
  if (copy === "unchanged") return null;
  if (!copy) traces.replaced.set(pattern, null);
  return copy ?? emptied(document, pattern);
}

/** Paints nothing. */
function emptyPattern({ context }: PDFDocument): PDFRef {
  // A tiling pattern without content, so that the colour operations still have a pattern to
  // select. The steps are 1 because a pattern may not have steps of zero.
  const stream = context.flateStream(new Uint8Array());
  const entries = {
    PatternType: 1,
    PaintType: 1,
    TilingType: 1,
    XStep: 1,
    YStep: 1,
  };
  for (const [key, value] of Object.entries(entries)) stream.dict.set(PDFName.of(key), PDFNumber.of(value));
  stream.dict.set(PDFName.of("BBox"), context.obj([0, 0, 1, 1]));
  stream.dict.set(PDFName.of("Resources"), context.obj({}));
  return context.register(stream);
}

/** A state can draw through a mask, which is a form with a place of its own. */
async function redactSoftMasks(context: RedactionContext, content: DrawnContent, edits: Edits): Promise<void> {
  const { ops, scope, resources } = content;
  // Follows `q`, `Q` and `cm`, since a mask is placed by the matrix in force at its `gs`, not at
  // the later paint. A `Q` without its `q` changes nothing.
  let ctm = content.ctm;
  const saved: Matrix[] = [];
  const known = new Map<string, string | null>();
  for (const [index, { op, args }] of ops.entries()) {
    if (op === "q") saved.push(ctm);
    else if (op === "Q") ctm = saved.pop() ?? ctm;
    else if (op === "cm") {
      const matrix = args.map((value) => finiteOr(value));
      if (isMatrix(matrix)) ctm = multiplyMatrices(matrix, ctm);
    } else if (op === "gs" && isNameOperand(args[0])) {
      // The matrix is part of the key: the same state set at another place puts its mask elsewhere
      // and needs its own copy. Null is remembered too, for states that stay.
      const key = `${args[0].name} ${ctm}`;
      const state = scope.extGState(args[0].name);
      let name = known.get(key);
      if (name === undefined) {
        const copy = state ? await redactedState(context, content, state, ctm) : null;
        name = copy && resources.add("ExtGState", "QwRedGs", copy);
        known.set(key, name);
      }
      if (name) edits.set(index, [{ op, args: [nameOperand(name)] }]);
    }
  }
}

async function redactedState(
  context: RedactionContext,
  content: DrawnContent,
  state: PDFDict,
  ctm: Matrix,
): Promise<PDFDict | null> {
  const mask = lookupEntry(state, "SMask");
  const group = mask instanceof PDFDict ? lookupEntry(mask, "G") : undefined;
  // A state without a mask, or with the name `None` in its place, has nothing to look into.
  if (!(mask instanceof PDFDict && group instanceof PDFStream)) return null;
  const place = multiplyMatrices(matrixEntry(group.dict), ctm);
  const box = boxEntry(group.dict, "BBox");
  const bounds = box && transformRect(place, box);
  // Only a mask whose box is known can be passed over here. Without a box its content is examined.
  if (bounds && !context.areas.some((area) => rectsOverlap(bounds, area))) return null;
  const copy = await redactedCopy(context, content, group, place);
  if (copy === "unchanged") return null;
  context.tally.patternsRewritten++;
  // Both dictionaries are cloned, because the changed group must reach only this use of the state.
  const [newState, newMask] = [state.clone(), mask.clone()];
  newMask.set(PDFName.of("G"), copy ?? emptied(context.document, group));
  newState.set(PDFName.of("SMask"), newMask);
  return newState;
}

/**
 * Keeps the stream's entries, such as its box, and leaves no operations in it.
 */
function emptied(document: PDFDocument, stream: PDFStream): PDFRef {
  return document.context.register(withContent(document, stream, new Uint8Array()));
}

function patternCell(pattern: PDFStream, ctm: Matrix): RepeatedCell | null {
  const box = boxEntry(pattern.dict, "BBox");
  if (!box) return null;
  // The result is above zero in any case: a step of -20 gives 20, a missing or zero step gives the
  // size of the box, and a box without size gives 1.
  const step = (key: string, size: number) => Math.abs(numberEntry(pattern.dict, key) ?? 0) || size || 1;
  return {
    box,
    matrix: multiplyMatrices(matrixEntry(pattern.dict), ctm),
    across: step("XStep", box.x2 - box.x1),
    up: step("YStep", box.y2 - box.y1),
  };
}
