import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { selectPageMarkups } from "@app/commands/markup-and-view/markups";
import { setNotesWide } from "@app/commands/markup-and-view/panels";
import { chooseRibbonTab } from "@app/commands/tool-choice/chooseTool";
import { askForSignature } from "@app/forms/filling/fillTools";
import type { AppState, LeftPanel, RightPanel } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { typeAhead } from "@app/state/typeAhead";
import { noteMissingTarget } from "@app/ui/panels/style/properties/styleTarget";
import type { CommandSearchRow } from "./searchRows";

const left = (panel: LeftPanel, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Side panel", keywords },
  run() {
    showLeftPanel(panel);
    // The keys go on where the person looks: at the panel's tab, or at its head where it has none.
    typeAhead(`.side-tabs [data-help="left:${panel}"], ${headOf(label)}`);
  },
});
const right = (panel: RightPanel, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Side panel", keywords },
  run() {
    showRightPanel(panel);
    if (panel === "notes") setNotesWide(false); // the markup list has a row of its own
    typeAhead(PLACES[panel] ?? headOf(label));
  },
});
const headOf = (label: string) => `.panel[aria-label="${label.replace(" panel", "")}"] h2`;
/** Where the keys go on in panels that are for more than reading. */
const PLACES: { readonly [panel in RightPanel]?: string } = {
  search: '[aria-label="Find text"]',
  // The selected comment, else the first one, else the head of the empty list.
  notes: [
    ".comments [aria-current] > .comment-main",
    ".comments:not(:has([aria-current])) .comment-main",
    ".comments:not(:has(.comment-main)) h2",
  ].join(),
};
/** Opens what a button of the Measure tab opens. */
const ofMeasuring = (popup: NonNullable<AppState["popup"]>, label: string, ...keywords: string[]) => ({
  ...{ label, path: "Measure", keywords },
  run() {
    chooseRibbonTab("measure");
    appStore.set({ popup });
  },
});

/** The side panels that show without a drawing, too, as their buttons in the bars say. */
export const panelRows: readonly CommandSearchRow[] = [
  left("thumbnails", "Sheets panel", "pages", "thumbnails", "select pages"),
  left("bookmarks", "Bookmarks panel", "add bookmark", "contents", "outline", "export bookmarks"),
  left("attachments", "Files panel", "attached", "attachments", "pin"),
  left("layers", "Layers panel", "add layer", "new layer", "import layer", "merge", "flatten", "hide", "lock"),
  left("objects", "Object data panel", "properties", "coordinates", "georeference"),
  left("tools", "Tool sets panel", "tool chest", "new tool set", "saved tools", "import tool set", "export", "btx"),
  left("stamps", "Stamps panel", "new stamp", "custom stamp", "approved", "received", "reviewed", "rejected"),
  {
    ...{ label: "Style panel", path: "Side panel" },
    keywords: [
      "colour",
      "color",
      "line width",
      "thickness",
      "snapping",
      "fill",
      "font size",
      "opacity",
      "hatch",
      "appearance",
    ],
    run() {
      showLeftPanel("style");
      if (!noteMissingTarget()) typeAhead(headOf("Style"));
    },
  },
  right("notes", "Comments panel", "notes", "replies", "reply", "markups", "filter", "sort"),
];

/** What needs a drawing: the other panels, fields that wait for a value, and what the buttons of the tool rows open. */
export const placeRows: readonly CommandSearchRow[] = [
  {
    ...{ label: "Markup list", path: "Side panel" },
    keywords: ["markups", "table view", "columns", "comments", "status", "filter", "sort", "group", "export"],
    run() {
      setNotesWide(true);
      typeAhead(headOf("Markups"));
    },
  },
  right("search", "Search panel", "find text", "folder", "catalog", "bates", "whole words"),
  right("quantities", "Quantities panel", "totals", "takeoff", "csv", "sum"),
  right("forms", "Form fields panel", "fill", "clear form", "tab order"),
  right("signatures", "Signatures panel", "request signatures", "sign", "verify", "certificate"),
  right("redaction", "Redaction panel", "marks", "apply redactions", "black out", "find personal data"),
  {
    ...{ label: "Redact pages", path: "Redact", keywords: ["whole pages", "black out"] },
    run: () => pageEditStore.set({ pageDialog: true }),
  },
  ofMeasuring(
    "scale",
    "Set scale",
    "ratio",
    "calibrate",
    "known length",
    "viewport",
    "units",
    "metres",
    "feet",
    "precision",
    "decimals",
  ),
  ofMeasuring("legend", "Legend", "key", "symbols", "list"),
  { label: "Select all markups", path: "Edit", keywords: ["page", "everything"], run: selectPageMarkups },
  {
    ...{ label: "Go to page", path: "Navigate", keywords: ["sheet", "page number", "jump"] },
    run: () => typeAhead('.page-nav [aria-label="Page"]'),
  },
  {
    ...{ label: "Zoom to a percentage", path: "View", keywords: ["100%", "actual size", "scale"] },
    run: () => typeAhead('[aria-label="Zoom percent"]'),
  },
  {
    ...{ label: "Signature", path: "Fill and Sign", keywords: ["sign", "draw", "picture"] },
    run: () => askForSignature({ role: "signature", purpose: "place" }),
  },
  {
    ...{ label: "Initials", path: "Fill and Sign", keywords: ["sign", "draw", "picture"] },
    run: () => askForSignature({ role: "initials", purpose: "place" }),
  },
];
