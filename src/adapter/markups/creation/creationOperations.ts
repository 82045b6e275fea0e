import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { mayHaveMore, noteTakenBack } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { onTyped } from "@app/state/drawing/typing";
import { focusNoteInPanel, offerComment, openNoteForTyping } from "@app/state/noteFocus";
import { showRightPanel } from "@app/state/sidePanels";
import { endTextEdit, keepTyped, startTextEdit, textEditState } from "@app/state/textEditing";
import { type CountMarker, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readLayerName } from "@quorvel/annotations/model/reviewData";
import { DrawingTool } from "@quorvel/tools/drawing/base/drawingTool";
import { InkTool } from "@quorvel/tools/drawing/ink-select-pan/inkTool";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { canEditMarkup, groupMarkups, isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import type { CreationOperations } from "../../engine/innerOperations";
import type { MarkupEngine } from "../../engine/openDrawing";
import { isGroundPoint } from "../rows/markupKind";
import { beforeAdd } from "./beforeAdd";
import { tellIfHidden } from "./hiddenLayer";

/** Screen pixels round a text in which a double click opens it. */
const NEAR_TEXT = 4;

const SHAPE_TOOLS: readonly ToolKind[] = ["rectangle", "ellipse", "polygon", "cloud", "line", "arrow", "polyline"];

const isNote = (markup: Annotation) => markup.type === "text" && !markup.count;

/** What happens to a markup that a tool has made, and how texts are opened for typing. */
export function creationOperations(adapter: Adapter): CreationOperations {
  const { state } = adapter;

  /**
   * Markers that count the same thing on one page are one group. Those that got another name are another thing, and those on
   * another layer can be hidden alone: one row for both would tell a total that nobody sees.
   */
  function joinCountGroup(marker: CountMarker): void {
    const { store } = adapter.requireMarkupEngine();
    const isSibling = (other: Annotation) =>
      other.id !== marker.id &&
      isCountMarker(other) &&
      !other.flags.locked &&
      other.count.group === marker.count.group &&
      other.subject === marker.subject &&
      readLayerName(other.data.layer) === readLayerName(marker.data.layer);
    const sibling = state.doc?.rawOnPage?.(marker.page).find(isSibling);
    if (sibling) adapter.asOneHistoryStep(() => groupMarkups(store, sibling.id, [marker.id]), marker.id);
  }

  /** With a tool for texts, too: people go back to what they have just typed. */
  function opensTexts({ tools: { active } }: MarkupEngine): boolean {
    if (textEditState().id !== null || (active instanceof DrawingTool && active.inProgress)) return false;
    return state.toolId === "select" || state.toolId === "freeText" || state.toolId === "callout";
  }

  /** False for what isn't a free text or a note that this person may change. */
  function openText(mk: MarkupEngine, markup: Annotation | undefined): boolean {
    const { store, selection, history } = mk;
    if (!markup || !canEditMarkup(markup, store.rights)) return false;
    if (isNote(markup)) {
      openNoteForTyping(markup.id);
      return true;
    }
    if (markup.type !== "freetext") return false;
    selection.set([markup.id]);
    history.flush();
    startTextEdit(markup.id, false, () => history.hold());
    return true;
  }

  /** Those of a pen wait a moment for the next one. */
  function completeStrokes(): void {
    const active = state.doc?.mk?.tools.active;
    if (active instanceof InkTool) active.completePending();
  }

  return {
    beforeAdd: (markup, tool) => beforeAdd(adapter, markup, tool),

    afterAdd(markup) {
      if (!state.doc?.mk || isCommentReply(markup)) return;
      const { drawing, mk } = state.doc;
      const { selection, history } = mk;
      const { id, toolName } = markup;
      if (markup.type === "caret" && (toolName === "insertText" || toolName === "replaceText")) {
        selection.set([id]);
        showRightPanel("notes");
        focusNoteInPanel(id);
      }
      if (isNote(markup) && state.toolId === "note") setTimeout(() => openNoteForTyping(id));
      if (markup.type === "freetext") {
        selection.set([id]);
        startTextEdit(id, true, () => {
          const release = history.hold({ rejoin: id });
          const settle = watchNewMarkup(drawing, id);
          return () => {
            release();
            settle();
          };
        });
      }
      const isShape = markup.type === "polygon" || markup.type === "polyline" || markup.type === "arc";
      if (isShape && !markup.flags.locked) {
        selection.set([id]);
        state.finishedShape = id;
        window.getSelection()?.removeAllRanges();
      }
      if (!tellIfHidden([markup]) && SHAPE_TOOLS.includes(state.toolId)) offerComment(id);
      if (isCountMarker(markup) && !isGroundPoint(markup)) joinCountGroup(markup);
      if (adapter.chestSettings(markup.page)) adapter.askAboutScale([markup]);
    },

    editTextAt({ page, pdf, view }) {
      const mk = state.doc?.mk;
      if (!mk || !opensTexts(mk) || page === null || !pdf) return false;
      const { store, selection } = mk;
      const unitsPerPixel = 1 / (view?.zoom || 1);
      const [top] = hitMarkups(store.onPage(page), page, pdf, {
        tolerance: NEAR_TEXT * unitsPerPixel,
        // The middle of other shapes, by which they are dragged, is in nobody's way here.
        selected: { has: (id) => selection.has(id) && store.get(id)?.type === "freetext" },
        unitsPerPixel,
        viewRotation: view?.rotation,
      });
      return openText(mk, top);
    },

    editSelectedText() {
      const mk = state.doc?.mk;
      if (!mk || !opensTexts(mk) || mk.selection.size !== 1) return false;
      return openText(mk, mk.store.get(mk.selection.ids[0]!));
    },

    endTextEdit() {
      endTextEdit();
      completeStrokes();
    },

    keepInput() {
      keepTyped();
      completeStrokes();
    },
  };
}

/**
 * For a markup that was just added. When it is gone again by the time that the answer is called, and nothing else has
 * changed, a drawing that was saved before counts as saved.
 */
function watchNewMarkup(drawing: Drawing, id: string): () => void {
  const { changes, savedChanges, store } = drawing;
  const wasSaved = savedChanges === changes - 1;
  let own = 0;
  const off = store.events.on("change", ({ origin, added, removed, modified }) => {
    const touched = [...added, ...removed, ...modified.map(({ after }) => after)];
    if (origin !== "import" && touched.every((markup) => markup.id === id)) own++;
  });
  const offTyped = onTyped((typed) => {
    if (typed.drawing === drawing && typed.id === id) own++;
  });
  return () => {
    off();
    offTyped();
    const isAlone = drawing.savedChanges === savedChanges && drawing.changes === changes + own;
    if (wasSaved && isAlone && !mayHaveMore(drawing) && !store.has(id)) noteTakenBack(drawing);
  };
}
