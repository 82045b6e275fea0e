/*
 * Holds the words and the grouping with which the settings describe theme colours; no colour value
 * is read or set here. The main colours stand in one flat list and the finer ones in named groups,
 * where an entry may name the main colour it goes along with. hintOf joins the two: it looks up
 * that main colour by its key and adds its label to the hint. Whether a colour is following at the
 * moment is not known here, so the caller passes it in.
 */
import type { ColourKey, TokenKey } from "@quorvel/core/theme/colours";
import type { ThemeMode } from "@quorvel/core/theme/prefs";

/** What the editor says about a colour. */
export interface ColourInfo<Key extends TokenKey = TokenKey> {
  readonly key: Key;
  readonly label: string;
  /**
   * Written without a full stop, since hintOf puts one before its second sentence.
   */
  readonly hint: string;
}

/**
 * hintOf also puts these labels, in lower case, at the end of other hints, so a new label has to
 * read well there too.
 */
export const MAIN_COLOURS: readonly ColourInfo<ColourKey>[] = [
  { key: "accent", label: "Accent", hint: "Selected tools, tabs, links and the main buttons" },
  { key: "surround", label: "Page surround", hint: "Behind and between the sheets" },
  { key: "panels", label: "Panels", hint: "Bars, side panels and menus" },
  { key: "text", label: "Text", hint: "Labels and text on the panels" },
];

export interface FurtherColour extends ColourInfo {
  /** The main colour that it changes with, until it is changed itself. */
  readonly follows?: ColourKey;
}

interface ColourGroup {
  readonly name: string;
  readonly colours: readonly FurtherColour[];
}

/**
 * Leaving out the last argument makes a colour that stands on its own, such as danger or hit:
 * hintOf then adds no second sentence.
 */
const colour = (key: TokenKey, label: string, hint: string, follows?: ColourKey): FurtherColour => {
  return { key, label, hint, follows };
};

/**
 * The types catch a misspelt key, but not one that is listed twice or left out.
 */
export const FURTHER_COLOURS: readonly ColourGroup[] = [
  {
    name: "Surfaces",
    colours: [
      colour("ground", "App background", "The window behind the bars and panels", "panels"),
      colour("panel-2", "Second panel shade", "Headers, list rows and hover on panels", "panels"),
      colour("raised", "Menus, popovers and dialogs", "Raised menus, popovers, inputs and dialogs", "panels"),
    ],
  },
  {
    name: "Text and lines",
    colours: [
      colour("ink-2", "Secondary text", "Icons and second-line text", "text"),
      colour("ink-3", "Quiet text", "Hints, captions and placeholders", "text"),
      colour("rule", "Borders and dividers", "Lines between panels and rows", "text"),
      colour("rule-strong", "Strong borders", "Input edges, buttons and the outlines you click", "text"),
      colour("scrollbar", "Scrollbars", "The scrollbar handles", "text"),
    ],
  },
  {
    name: "Accent",
    colours: [
      colour("accent-hover", "Accent on hover", "Main buttons and links under the pointer", "accent"),
      colour("accent-press", "Accent when pressed", "Main buttons while pressed", "accent"),
      colour("accent-soft", "Selected fill", "Selected rows, tools and hover on lists", "accent"),
      colour("accent-pressed-ink", "Selected text", "Text and icons on the selected fill", "accent"),
      colour("accent-ink", "Text on accent buttons", "Text on the main buttons", "accent"),
      colour("focus", "Focus ring", "The ring round the control the keyboard is on", "accent"),
      colour("brand", "Quorvel name", "The Quorvel name in the app bar", "accent"),
      colour("brand-dot", "Dot of the Quorvel name", "The dot over the i"),
    ],
  },
  {
    name: "Messages and status",
    colours: [
      colour("danger", "Error", "Errors, delete buttons and rejected"),
      colour("danger-soft", "Error background", "Behind error messages"),
      colour("ok", "Success", "Done, saved and accepted"),
      colour("ok-soft", "Success background", "Behind success messages"),
      colour("warn", "Warning", "Warnings and cautions"),
      colour("warn-soft", "Warning background", "Behind warnings"),
      colour("status-open", "Comment status: open", "Open comments in the list", "text"),
      colour("status-accepted", "Comment status: accepted", "Accepted comments"),
      colour("status-rejected", "Comment status: rejected", "Rejected comments"),
      colour("status-completed", "Comment status: completed", "Completed comments", "accent"),
    ],
  },
  {
    name: "Search and shadow",
    colours: [
      colour("hit", "Search highlight", "Words found by Search (drawn see-through)"),
      colour("hit-current", "Current search hit", "The word Search is on (drawn see-through)"),
      colour("shadow", "Menu and popover shadow", "The shadow under menus, popovers and dialogs"),
    ],
  },
];

/**
 * Match system is a mode like the others: a layout keeps it as "system", not as the light or dark
 * it leads to.
 */
export const THEME_CARDS: readonly { readonly mode: ThemeMode; readonly label: string }[] = [
  { mode: "light", label: "Light" },
  { mode: "dark", label: "Dark" },
  { mode: "grey", label: "Dark (grey)" },
  { mode: "system", label: "Match system" },
];

/** A colour's hint, with the main colour that it follows while it does. */
export function hintOf({ hint, follows }: FurtherColour, isFollowing: boolean): string {
  // False when the colour no longer follows, undefined when it has nothing to follow; both give
  // the bare hint. While ground follows, the key "panels" is found and the result is "The window
  // behind the bars and panels. Follows panels".
  const main = isFollowing && MAIN_COLOURS.find(({ key }) => key === follows);
  return main ? `${hint}. Follows ${main.label.toLowerCase()}` : hint;
}
