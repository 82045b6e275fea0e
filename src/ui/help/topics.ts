/*
 * Holds the help topics as plain data: what to search for, the steps to read and the control that
 * "Show me" points at. The steps are functions of a key lookup, so shortcuts are looked up when
 * the steps are asked for and not when the module loads. Small helpers build the targets from CSS
 * selectors and the tab, panel or menu to open first. The selectors must match `data-tool` and
 * `data-help` attributes set elsewhere, and no type checks that they do.
 */
import type { LeftPanel, RibbonTab } from "@app/state/app-store/appState";

/** The key of a command as shown. */
export type KeyLookup = (commandId: string) => string | undefined;

export type TopMenu = "File" | "Edit" | "View" | "Help";

/** A control that "Show me" points at, and what has to be opened first so that it is on screen. */
export interface HelpTarget {
  readonly selector: string;
  readonly label: string;
  /**
   * What to open first. Compare sets none of the three, because its button is in the top bar.
   */
  readonly ribbon?: RibbonTab;
  readonly left?: LeftPanel;
  readonly menu?: TopMenu;
}

export interface HelpTopic {
  readonly id: string;
  readonly title: string;
  /** Other words that people look for. */
  readonly words: readonly string[];
  /**
   * Topics that name no shortcut ignore the lookup.
   */
  readonly steps: (key: KeyLookup) => readonly string[];
  readonly target: {
    /** While no drawing is open. */
    readonly empty: HelpTarget;
    /**
     * While a drawing is open. It differs from `empty` only for the topic "open", which then
     * points into the File menu.
     */
    readonly doc: HelpTarget;
  };
}

/**
 * With "area", "Area" and "measure" the selector is `[data-tool="area"]` and the Measure tab is
 * opened first. The tool goes into the selector as it is, so it must not contain a double quote.
 */
export function toolHelpTarget(tool: string, label: string, ribbon: RibbonTab): HelpTarget {
  return { selector: `[data-tool="${tool}"]`, label, ribbon };
}

/**
 * The `.app-menu` in front matters: `[data-help="open"]` alone is also the selector for the button
 * shown without a drawing. The caller adds the label.
 */
export function menuEntry(menu: TopMenu, commandId: string): Omit<HelpTarget, "label"> {
  return { selector: `.app-menu [data-help="${commandId}"]`, menu };
}

const fileMenuHelpTarget = (commandId: string, label: string) => ({ ...menuEntry("File", commandId), label });

/**
 * Without a key the text stays as it is, so that no empty brackets appear. "Choose Save" with the
 * key "Ctrl+S" becomes "Choose Save (Ctrl+S)".
 */
function withKeyHint(text: string, key: string | undefined): string {
  return key ? `${text} (${key})` : text;
}

/**
 * Both states share one object, for controls that are found in the same place with and without a
 * drawing.
 */
const always = (target: HelpTarget) => ({ empty: target, doc: target });
const measureTool = (tool: string, label: string) => always(toolHelpTarget(tool, label, "measure"));

/** In their order. */
export const HELP_TOPICS: readonly HelpTopic[] = [
  {
    id: "open",
    title: "Open a drawing",
    words: ["pdf", "file", "load", "plan", "sheet"],
    steps: (key) => [
      withKeyHint("Choose Open PDF", key("open")),
      "Pick the file of the drawing",
      "Or drop the file anywhere on this window",
    ],
    target: { empty: { selector: '[data-help="open"]', label: "Open PDF" }, doc: fileMenuHelpTarget("open", "Open") },
  },
  {
    id: "calibrate",
    title: "Calibrate the scale",
    words: ["scale", "ratio", "known length", "set scale"],
    // Tools are looked up with "tool:" in front, unlike menu commands such as "open" and "save".
    steps: (key) => [
      "Open the Measure tab",
      "Choose the scale button",
      withKeyHint("Pick a scale, or draw over a length that you know", key("tool:calibrate")),
    ],
    target: always({ selector: '[data-help="scale"]', label: "Scale", ribbon: "measure" }),
  },
  {
    id: "length",
    title: "Measure a length",
    words: ["distance", "line", "run", "metres", "feet", "cable", "pipe"],
    steps: (key) => [
      "Check that the sheet has its scale",
      withKeyHint("Choose Length on the Measure tab", key("tool:length")),
      "Click where the length starts and where it ends",
    ],
    target: measureTool("length", "Length"),
  },
  {
    id: "area",
    title: "Measure an area",
    words: ["room", "floor", "square", "region", "polygon"],
    steps: (key) => [
      "Check that the sheet has its scale",
      withKeyHint("Choose Area on the Measure tab", key("tool:area")),
      "Click the corners, and double-click the last one to finish",
    ],
    target: measureTool("area", "Area"),
  },
  {
    id: "count",
    title: "Count things",
    words: ["symbols", "doors", "sockets", "devices", "items", "similar"],
    // No step about the scale, as a count doesn't depend on it.
    steps: (key) => [
      withKeyHint("Choose Count on the Measure tab", key("tool:count")),
      "Click each item",
      "Use Find similar to count matching symbols at once",
    ],
    target: measureTool("count", "Count"),
  },
  {
    id: "markups",
    title: "Add markups",
    words: ["text", "highlight", "cloud", "stamp", "annotate", "comment", "draw"],
    // The steps name three tabs, but a target can open just one, so it points at the Text tool of
    // the Annotate tab.
    steps: () => [
      "Open the Annotate, Shapes or Insert tab",
      "Choose the markup that you want",
      "Click or drag on the sheet to place it",
    ],
    target: always(toolHelpTarget("freeText", "Text", "annotate")),
  },
  {
    id: "toolsets",
    title: "Save and reuse a tool",
    words: ["tool sets", "tool chest", "saved tools", "style", "favourite"],
    steps: () => [
      "Give a markup the look that you want to keep",
      "Open Tool sets in the side panel",
      "Save the tool there, and choose it whenever you need it again",
    ],
    target: always({ selector: '[data-help="left:tools"]', label: "Tool sets", left: "tools" }),
  },
  {
    id: "compare",
    title: "Compare two versions",
    words: ["revision", "issue", "changes", "difference", "overlay", "old", "new"],
    steps: () => ["Open the newer drawing", "Choose Compare in the top bar", "Pick the older version"],
    target: always({ selector: '[data-help="compare"]', label: "Compare" }),
  },
  {
    id: "export",
    title: "Export quantities",
    words: ["spreadsheet", "csv", "excel", "summary", "takeoff", "totals", "quantities"],
    steps: () => ["Measure and count on the sheets", "Open the File menu", "Choose Export measurement summary"],
    target: always(fileMenuHelpTarget("exportSummary", "Export measurement summary")),
  },
  {
    id: "save",
    title: "Save your work",
    words: ["save as", "xfdf", "my documents", "download", "keep", "share", "email", "autosave", "recover", "restore"],
    // The steps can't tell desktop from browser, since they get nothing but the key lookup; the
    // text therefore covers both.
    steps: (key) => [
      "Open the File menu",
      withKeyHint("Choose Save", key("save")),
      "The desktop application writes into the drawing's file; a browser keeps the drawing in My documents",
      "To send it to somebody, send that file; in a browser, choose Download PDF with markups first",
      "Markups that you haven't saved are kept as a draft, and come back with the drawing",
    ],
    target: always(fileMenuHelpTarget("save", "Save")),
  },
];
