/*
 * Turns the text selected on the sheet into highlights, lines, edit marks or redaction marks. The
 * markups built here take their place from the selection's page and quads and their look from the
 * app's state, then go into the engine's store. The selection is read first and cleared only after
 * the marks are made. Marks that ask for words from the person end by selecting the markup and
 * moving to its note.
 */
import { tellIfHidden } from "@app/adapter/markups/creation/hiddenLayer";
import { defaultSubjectFor } from "@app/adapter/markups/subjects";
import { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
import { selectMarkups } from "@app/commands/markup-and-view/markups";
import { toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { focusNoteInPanel } from "@app/state/noteFocus";
import { showRightPanel } from "@app/state/sidePanels";
import { withPaperPoint } from "@quorvel/annotations/model/data-records/textPoint";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { parseHexColour, RED, TRANSPARENT, YELLOW } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { textDirectionAt } from "@quorvel/text/page-text/text-selection/quadRanges";
import { caretPlacement } from "@quorvel/tools/drawing/placement/caretPlacement";
import { clearTextSelection } from "../pointer-input/textSelection";
import { markupHandles, selectedText } from "./selectedText";

/** Makes markups of the text that is selected on the sheet. Each gives the id of what it made, or null. */

export type TextMarkupKind = "highlight" | "underline" | "strikeout" | "squiggly";
export type TextEditKind = "insertText" | "replaceText";

/**
 * Without an engine or selected text it gives null and changes nothing.
 */
export function markTextSelection(kind: TextMarkupKind, contents = ""): string | null {
  const engine = markupHandles();
  const selected = selectedText();
  if (!engine || !selected) return null;
  const { page, quads } = selected;
  const { subject } = appStore.get();
  // A subject of blanks counts as none, so the name of the markup type takes its place.
  const markup = createAnnotation(kind, {
    ...{ page, quads, contents, subject: subject.trim() || MARKUP_TYPE_NAMES[kind] },
    ...ownLook(kind, page, kind === "highlight" ? YELLOW : RED),
  });
  const [added] = engine.store.add(markup, { source: "create" });
  tellIfHidden([added!]);
  clearTextSelection();
  return added!.id;
}

/** Marks where text is to be put in, or what is to be replaced, and lets the person write the new text. */
export function markTextEdit(kind: TextEditKind): string | null {
  const engine = markupHandles();
  const selected = selectedText();
  // The direction at the end of the selection decides on which side the caret stands: text that
  // runs from right to left ends at its left edge.
  const place = selected && caretPlacement(selected.quads, textDirectionAt(selected.pageText, selected.quads, "end"));
  if (!engine || !selected || !place) return null;
  const { page, quads } = selected;
  const subject = appStore.get().subject.trim();
  // Spread last into both marks, so a replacement's caret and strikeout share colour, opacity,
  // author, data and toolName.
  const look = { ...ownLook(kind, page, RED), toolName: kind };
  const caret = createAnnotation("caret", {
    ...{ page, ...place, symbol: "None", intent: "Replace", subject: subject || defaultSubjectFor(kind, "caret") },
    ...{ strokeWidth: 0, fillColour: TRANSPARENT, ...look },
  });
  const markups: Annotation[] = [caret];
  if (kind === "replaceText") {
    const struck = {
      page,
      quads,
      intent: "StrikeOutTextEdit",
      subject: subject || defaultSubjectFor(kind, "strikeout"),
    };
    // The caret heads the group and the strikeout hangs on its id, which is there before anything
    // is stored.
    markups.push(createAnnotation("strikeout", { ...struck, ...look, inReplyTo: caret.id, replyType: "group" }));
  }
  // Both marks go in with one call and the history is flushed after it, so a single undo takes
  // back the whole replacement.
  engine.store.add(markups, { source: "create" });
  tellIfHidden(markups);
  engine.history.flush();
  clearTextSelection();
  writeNoteOf(caret.id);
  return caret.id;
}

export function commentOnSelectedText(): void {
  const id = markTextSelection("highlight");
  if (id !== null) writeNoteOf(id);
}

export function redactSelectedText(): void {
  const selected = selectedText();
  if (!selected) return;
  // The text selection is cleared even when this gives null; only the selecting of the new mark is
  // skipped.
  const id = markTextForRedaction(selected.page, selected.quads, selected.text);
  clearTextSelection();
  if (id !== null) selectMarkups([id]);
}

/** What new markups get of the person's choices. */
function ownLook(kind: TextMarkupKind | TextEditKind, page: PageIndex, otherwise: Colour) {
  const { toolStyles, author, layer } = appStore.get();
  const { color, opacity } = toolStyleFor(toolStyles, kind);
  // readerSpace counts pages from 1 while the selection counts from 0, hence the added one.
  // Without a stated userUnit, 1 holds.
  const { userUnit = 1 } = engineInFront().readerSpace(page + 1) ?? {};
  const type = kind === "insertText" ? "caret" : kind === "replaceText" ? "strikeout" : kind;
  const told = { [MARKUP_DATA_KEYS.layer]: layer, [MARKUP_DATA_KEYS.status]: "open" };
  const data = withPaperPoint(type, told, userUnit);
  // A tool colour that can't be read as hex, such as "pink", falls back to the colour the caller
  // passed in.
  return { colour: parseHexColour(color) ?? otherwise, opacity, author, data };
}

/**
 * The markup is selected before the panel opens and its note takes the focus.
 */
function writeNoteOf(id: string): void {
  selectMarkups([id]);
  showRightPanel("notes");
  focusNoteInPanel(id);
}
