/*
 * Turns a list of object ids into edits of the streams that hold those objects, at whatever depth
 * of forms they stand. `#editLayer` and `#editStream` call each other on the way down: the first
 * collects replacements for one stream's operations, the second writes them into a new stream,
 * whose reference the level above then draws instead. Copies for annotations and patterns are
 * prepared first, but linked in only after the page's own layer has been edited without an error.
 * One budget and one editable resources dictionary serve the whole run.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { PDFDict, PDFName, type PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { streamBytesOrEmpty } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resourceKey } from "../../../pages/frame/resolvedValues";
import { OwnResources } from "../../redaction/ownResources";
import { marksAround, withoutTexts } from "../../redaction/page-redaction/markedTexts";
import type { PlacedPath } from "../../stream/interpreter";
import { nameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { editablePageResources } from "../../stream/pageContents";
import { type ContentLayer, itemAt, type PageState, refuseStale } from "../page-objects/pageState";
import { annotationAppearances, appearanceLayer } from "../path-listing/annotationAppearances";
import { openFormLayer } from "../path-listing/formLayers";
import { openPatternCell, usedTilingPatterns } from "../path-listing/tilingPatterns";
import { MANY_FORMS, WalkBudget } from "../path-listing/walkBudget";
import { copyResources, dropFormNames, droppableFormNames, writeEditedStream } from "./editedForms";
import { type EditTree, type EditTrees, editTreesOf } from "./editTree";
import { framesAround, leavesFrame, leftFrames, refuseLeaving } from "./frames";
import { type ObjectEdit, type Replacements, withReplacements } from "./objectEdit";
import { editPath } from "./pathEdits";
import { keepTextAdvance } from "./textShows";

/**
 * Edits objects in the page's own content and in the forms, patterns and annotations that it shows. What changes in the page's
 * content is given back and still to be written. No stream is changed: only the use that was edited draws its edited copy.
 */
export function editPageContent(state: PageState, ids: readonly string[], edit: ObjectEdit): Replacements {
  return new ContentEditor(state, edit).run(editTreesOf(ids));
}

/** What marks say in words would still tell of what is deleted. */
export function dropMarkTexts(
  { ops, scope }: ContentLayer,
  edits: Replacements,
  isChanged = (index: number) => edits.has(index),
): void {
  // The deletions must be in `edits` before this runs, because by default an operation counts as
  // changed when it has an entry there.
  for (const mark of marksAround(ops, isChanged)) {
    // The mark is swapped for another operation rather than dropped, since its EMC stays in the
    // content and needs a partner.
    edits.set(mark, [withoutTexts(ops[mark], scope).operation]);
  }
}

/** Content with what it draws with. */
interface EditedLayer {
  readonly layer: ContentLayer;
  readonly resources: PDFDict | undefined;
  /** Takes the edited copies of forms. */
  readonly own: OwnResources;
  /** What cuts off the form that draws it. */
  readonly frames?: readonly Rect[];
}

class ContentEditor {
  readonly #budget: WalkBudget;
  /**
   * Kept so that copies of forms and of patterns end up in the same dictionary.
   */
  #pageResources: PDFDict | null = null;

  constructor(
    private readonly state: PageState,
    private readonly edit: ObjectEdit,
  ) {
    this.#budget = new WalkBudget(state.ops.length, { maxForms: MANY_FORMS, keepForms: true });
  }

  run({ page, annotations, patterns }: EditTrees): Replacements {
    const { state } = this;
    // Whatever can fail comes first, so that a page is changed as a whole or not at all.
    const changes = [
      ...Array.from(annotations, ([index, tree]) => this.#editAppearance(index, tree)),
      ...Array.from(patterns, ([index, tree]) => this.#editPattern(index, tree)),
    ];
    // The resources are passed as a function, so they need not be made editable when no form is
    // replaced.
    const own = new OwnResources(() => this.#editableResources());
    const edits = page ? this.#editLayer({ layer: state, resources: state.scope.dict, own }, page, []) : new Map();
    // Only here do the annotations and the page's patterns begin to point at the edited copies.
    for (const change of changes) change();
    return edits;
  }

  #editableResources(): PDFDict {
    this.#pageResources ??= editablePageResources(this.state.page);
    return this.#pageResources;
  }

  /**
   * Parsing and editing happen at once, and only the linking waits in the function that is
   * returned.
   */
  #editAppearance(index: number, tree: EditTree): () => void {
    const { page, scope } = this.state;
    const appearance = annotationAppearances(page).appearances.find((candidate) => candidate.index === index);
    const ops = appearance ? parseContentStream(streamBytesOrEmpty(appearance.stream)) : [];
    if (!appearance || !this.#budget.takeOps(ops.length)) {
      return refuseStale(`annotation ${index}`, "has no appearance");
    }
    const { dict, stream } = appearance;
    // An appearance without resources of its own draws with those of the page.
    const edited = this.#editStream(stream, appearanceLayer(scope, appearance, ops), scope.dict, tree, []);
    return () => {
      // The AP dictionary is copied because another annotation may share it.
      const looks = copyResources(scope.document, dictEntry(dict, "AP") ?? undefined);
      looks.set(PDFName.of("N"), edited);
      // How it looks under the pointer would still show the old drawing.
      for (const key of ["D", "R"]) looks.delete(PDFName.of(key));
      dict.set(PDFName.of("AP"), looks);
    };
  }

  #editPattern(index: number, tree: EditTree): () => void {
    const { page, ops, scope } = this.state;
    const pattern = usedTilingPatterns(page, ops).find((candidate) => candidate.index === index);
    const cell = pattern && openPatternCell(this.state, pattern, this.#budget);
    if (!cell) return refuseStale(`pattern ${index}`);
    const edited = this.#editStream(pattern.stream, cell.layer, scope.dict, tree, []);
    return () => {
      const resources = this.#editableResources();
      // Looked up when the change is applied, not earlier: if two patterns are edited, the second
      // change clones the dictionary that the first one set, so both copies survive.
      const patterns = lookupEntry(resources, "Pattern");
      if (!(patterns instanceof PDFDict)) return;
      const changed = patterns.clone();
      changed.set(resourceKey(pattern.name), edited);
      resources.set(PDFName.of("Pattern"), changed);
    };
  }

  /** Writes an edited copy of a stream. `outer` are the resources that it draws with when it has none itself. */
  #editStream(
    stream: PDFStream,
    layer: ContentLayer,
    outer: PDFDict | undefined,
    tree: EditTree,
    stack: readonly PDFStream[],
    frames: readonly Rect[] = [],
  ): PDFRef {
    const resources = dictEntry(stream.dict, "Resources") ?? outer;
    const copy = () => copyResources(this.state.scope.document, resources);
    const own = new OwnResources(copy);
    // This has to come before `own.dict` is read, as editing the layer is what adds copies of
    // inner forms to `own`.
    const ops = withReplacements(layer.ops, this.#editLayer({ layer, resources, own, frames }, tree, stack));
    const unused = resources ? droppableFormNames(layer, tree, ops, resources) : [];
    // Null when no form was added and no name can go, as after a change to paths alone. The new
    // stream then keeps the Resources entry of the old one, if it had any.
    const changed = own.dict ?? (unused.length > 0 ? copy() : null);
    if (changed) dropFormNames(changed, unused);
    return writeEditedStream(stream, ops, changed);
  }

  #editLayer(
    { layer, resources, own, frames = [] }: EditedLayer,
    tree: EditTree,
    stack: readonly PDFStream[],
  ): Replacements {
    const { ops, items } = layer;
    // The keys are places in the unedited `ops`. Nothing is spliced in until later, so no edit
    // shifts the place of another.
    const edits: Replacements = new Map();
    const mayDelete = this.edit.kind === "delete";
    // The stack is empty for the page, an appearance and a pattern cell alike, so this check is
    // for forms only.
    if (stack.length > 0) this.#checkFrames(layer, tree.paths, frames);
    for (const index of tree.paths) editPath(layer, index, this.edit, edits);
    // Pictures, whole forms and texts can only be deleted here; a move or a colour for them is
    // refused.
    for (const index of tree.images) {
      if (!mayDelete || !itemAt(items, "image", index)) refuseStale(`picture at ${index}`);
      edits.set(index, []);
    }
    for (const index of tree.forms) {
      if (!mayDelete || !itemAt(items, "form", index)) refuseStale(`form at ${index}`);
      edits.set(index, []);
    }
    for (const index of tree.texts) {
      const text = itemAt(items, "text", index);
      if (!mayDelete || !text) return refuseStale(`text at ${index}`);
      edits.set(index, keepTextAdvance(ops[index], text));
    }
    const around = framesAround(layer, new Set(tree.inForms.keys()));
    // For the id `p3.5.2` this opens the form drawn at 3, then the one drawn at 5 inside it, where
    // 2 is the place of the path. The stack holds two streams by then.
    for (const [index, inner] of tree.inForms) {
      if (tree.forms.has(index)) continue; // it goes with all that it draws
      const form = itemAt(items, "form", index);
      const opened = form && openFormLayer(layer, form, stack, this.#budget);
      if (!opened) return refuseStale(`form at ${index}`);
      // The list grows with each level: what cuts off the outer forms, the frames around this Do,
      // and the form's own bounds.
      const cutOffBy = [...frames, ...(around.get(index) ?? []).map(({ bounds }) => bounds), form.bounds];
      const copy = this.#editStream(form.stream, opened, resources, inner, [...stack, form.stream], cutOffBy);
      // Only this Do gets the new name, so the same form drawn at another place still shows the
      // old stream.
      edits.set(index, [{ op: "Do", args: [nameOperand(own.add("XObject", "QwPath", copy))] }]);
    }
    // Comes last, when `edits` is complete. Forms replaced by an edited copy count as changed too,
    // so marks around them are covered.
    if (mayDelete) dropMarkTexts(layer, edits);
    return edits;
  }

  /**
   * A path in a form can't be drawn behind its frame as one of the page itself can, so a move that
   * takes it out is refused. It may leave a frame further out, given in `frames`, or one within
   * its own layer, which `leftFrames` finds. A single such path stops the whole edit.
   */
  #checkFrames(layer: ContentLayer, places: ReadonlySet<number>, frames: readonly Rect[]): void {
    const { edit } = this;
    if (edit.kind !== "move") return;
    const paths = Array.from(places, (index) => itemAt(layer.items, "path", index)).filter((path) => path !== null);
    const leaves = ({ bounds }: PlacedPath) => frames.some((frame) => leavesFrame(bounds, edit, frame));
    if (paths.some(leaves) || leftFrames(layer, paths, edit).size > 0) refuseLeaving();
  }
}
