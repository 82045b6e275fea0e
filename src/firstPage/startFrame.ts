import { getMarkupAdapter } from "@app/adapter/engine";
import { openPdfUrl } from "@app/ui/shell/frame/commands";
import { startPage } from "@app/ui/shell/start/startPage";
import { notBuilt } from "@quorvel/core/notBuilt";

/** What the adapter asks itself while it shows a drawing, and what the frame asks all the time. */
const ASKED_UNASKED: Readonly<Record<string, () => unknown>> = {
  ...Object.fromEntries(
    [
      ...[
        "wireViewer",
        "startMarkup",
        "setTool",
        "setSnap",
        "setLayers",
        "applyLayerHidden",
        "publish",
        "restoreOthers",
      ],
      ...["cancelThumbMarks", "endTextEdit", "selectedCountSymbol", "selectedMixed", "markupDragging"],
    ].map((name) => [name, () => null]),
  ),
  otherElements: () => [],
  noScaleLabelClientRects: () => [],
  toolsJustHandledKey: () => false,
  readPdfLayers: async () => null,
  importPdfMarkups: async () => null,
  installClipboard: () => () => {},
};

/** Shows the frame of the application before all of the adapter is there: what lacks in the meantime stays quiet. */
export function startFrame(address: string): void {
  const adapter = getMarkupAdapter() as unknown as Record<string, unknown>;
  for (const [name, quiet] of Object.entries(ASKED_UNASKED)) {
    if (adapter[name] === notBuilt) adapter[name] = quiet;
  }
  startPage();
  // Drawings open once the stage is on the page.
  if (address) setTimeout(() => void openPdfUrl(address));
}
