import { callEngine, type EngineHandles, type MarkupHandles } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import type { Quad } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building";
import { rangeQuads } from "@quorvel/text/page-text/textSelection";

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
  const quads = rangeQuads(pageText, textSelection);
  return quads.length > 0 ? { page, text, pageText, quads } : null;
}
