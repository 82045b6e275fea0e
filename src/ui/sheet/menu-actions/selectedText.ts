/*
 * Gives the other menu actions their way to the engine and to the selected text. Handles are
 * fetched through callEngine at each call and come back as null when there is no engine, so
 * callers check before use.
 */
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { EngineHandles, MarkupHandles } from "@app/state/engine-access/operations/engine";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Quad } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";

export interface SelectedText {
  readonly page: PageIndex;
  readonly text: string;
  readonly pageText: PageText;
  readonly quads: readonly Quad[];
}

export function engineHandles(): EngineHandles | null {
  return callEngine("Reading the drawing", (adapter) => adapter.engineHandles()) ?? null;
}

export function markupHandles(): MarkupHandles | null {
  return engineHandles()?.markup ?? null;
}

/** The selected text with its place on the page. */
export function selectedText(): SelectedText | null {
  const { textSelection } = viewerStore.get();
  if (!textSelection) return null;
  const { page, text, pageText } = textSelection;
  // The quads are worked out afresh from the selected range of the page's text.
  const quads = rangeQuads(pageText, textSelection);
  // A range that covers no quads counts as no selection, so callers can rely on at least one.
  return quads.length > 0 ? { page, text, pageText, quads } : null;
}
