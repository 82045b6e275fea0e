import { setNotesWide, showLeftPanel, showRightPanel } from "@app/commands/markup-and-view";
import { chooseRibbonTab } from "@app/commands/tool-choice";
import { type AppState, appStore, type LeftPanel, type RightPanel } from "@app/state/app-store";
import { askForSignature } from "./features";
import type { CommandSearchRow } from "./searchRows";

const left = (panel: LeftPanel, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Side panel", keywords, run: () => showLeftPanel(panel) },
});
const right = (panel: RightPanel, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Side panel", keywords, run: () => showRightPanel(panel) },
});
/** Opens what a button of the Measure tab opens. */
const ofMeasuring = (popup: NonNullable<AppState["popup"]>, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Measure", keywords },
  run() {
    chooseRibbonTab("measure");
    appStore.set({ popup });
  },
});

/** Side panels, and what the buttons of the tool rows open. */
export const placeRows: readonly CommandSearchRow[] = [
  left("thumbnails", "Sheets panel", "pages", "thumbnails", "select pages"),
  left("bookmarks", "Bookmarks panel", "add bookmark", "contents", "outline"),
  left("attachments", "Files panel", "attach", "attachments", "pin"),
  left("layers", "Layers panel", "add layer", "new layer", "hide", "lock"),
  left("objects", "Object data panel", "properties"),
  left("tools", "Tool sets panel", "tool chest", "new tool set", "saved tools"),
  left("stamps", "Stamps panel", "new stamp", "approved"),
  left("style", "Style panel", "colour", "line width", "fill", "font", "appearance"),
  right("notes", "Comments panel", "notes", "replies", "markups"),
  {
    ...{ label: "Markup list", path: "Side panel", run: () => setNotesWide(true) },
    keywords: ["table view", "columns", "comments", "status"],
  },
  right("search", "Search panel", "find text"),
  right("quantities", "Quantities panel", "totals", "takeoff", "csv", "sum"),
  right("forms", "Form fields panel", "fill"),
  right("signatures", "Signatures panel", "request signatures", "sign", "verify", "certificate"),
  ofMeasuring("scale", "Set scale", "scale", "ratio", "calibrate", "known length", "viewport"),
  ofMeasuring("legend", "Legend", "key", "symbols", "list"),
  {
    ...{ label: "Signature", path: "Fill and Sign", keywords: ["sign", "draw", "picture"] },
    run: () => askForSignature({ role: "signature", purpose: "place" }),
  },
  {
    ...{ label: "Initials", path: "Fill and Sign", keywords: ["sign", "draw", "picture"] },
    run: () => askForSignature({ role: "initials", purpose: "place" }),
  },
];
