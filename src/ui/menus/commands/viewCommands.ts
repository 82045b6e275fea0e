/*
 * Ties each command about the view to its menu text, its default keys, what it needs and the
 * action that runs it. `shortcutCommands` takes the label, group and keys from a command's
 * `shortcut`, and the menu over the sheet takes its rows from `sheet`. No state is kept here: a
 * command that switches something on or off reads the present state when it runs and hands the
 * opposite to whoever holds it. Dialogs open by their name in `viewerStore`, after which
 * `typeAhead` gets the selector of the field that is to have the typing.
 */
import { rotateView } from "@app/commands/markup-and-view/view";
import { cycle } from "@app/drawings/tabs/drawingTabs";
import { setHideAll } from "@app/markuplist/comments/commentPanelStore";
import { hideMarkupsNote } from "@app/model/measuring/rules/leftOutMarkups";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { FIRST_IN_DIALOG, typeAhead } from "@app/state/typeAhead";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { setMarquee } from "@app/ui/sheet/pointer-input/marqueeZoom";
import { isAutoScrolling, startAutoScroll, stopAutoScroll } from "@app/ui/sheet/view-modes/autoScroll";
import { toggleFullScreen } from "@app/ui/sheet/view-modes/fullScreen";
import { stepPlaceHistory } from "@app/ui/sheet/view-modes/placeHistory";
import { setPresentation } from "@app/ui/sheet/view-modes/presentation";
import { setReadMode } from "@app/ui/sheet/view-modes/readMode";
import { zoomToSelection } from "@app/ui/sheet/view-modes/shownPlace";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { openSettings } from "../menu-bar/barDialogs";
import { showDrawing } from "../showDrawing";
import type { CommandTable } from "./command";
import { askShell } from "./fileCommands";

/**
 * A factor and not an amount: zooming out uses 1 / 1.25 = 0.8, so one step in and one step out
 * multiply to 1.
 */
const ZOOM_STEP = 1.25;

/**
 * One field holds the name, so opening a dialog replaces the one named before. `closesOverlay` in
 * `viewKeys.ts` sets the same field back to null on Escape.
 */
const openDialog = (dialog: string) => viewerStore.set({ dialog });

/** How the drawing and the window are seen, and what helps with them. */
export const viewCommands = {
  zoomIn: {
    menu: "Zoom &in",
    shortcut: { label: "Zoom in", group: "View", keys: ["+", "=", "Ctrl+=", "Ctrl++"] },
    needs: ["sheet"],
    run: () => callEngine("Zoom", (adapter) => adapter.zoomBy(ZOOM_STEP)),
  },
  zoomOut: {
    menu: "Zoom &out",
    shortcut: { label: "Zoom out", group: "View", keys: ["-", "Ctrl+-"] },
    needs: ["sheet"],
    run: () => callEngine("Zoom", (adapter) => adapter.zoomBy(1 / ZOOM_STEP)),
  },
  fitPage: {
    menu: "Fit &page",
    shortcut: { label: "Fit page", group: "View", keys: ["0", "Ctrl+0"] },
    needs: ["sheet"],
    sheet: { label: "Fit page", icon: "fitPage", key: "fitPage" },
    run: () => callEngine("Fit", (adapter) => adapter.fit("page")),
  },
  fitWidth: {
    menu: "Fit &width",
    shortcut: { label: "Fit width", group: "View", keys: ["9"] },
    needs: ["sheet"],
    run: () => callEngine("Fit", (adapter) => adapter.fit("width")),
  },
  marquee: {
    shortcut: { label: "Marquee zoom", group: "View", keys: ["Z"] },
    needs: ["sheet"],
    // Picking it again switches it off; Escape does the same by `closesOverlay`, once no menu or
    // dialog is left to close.
    run: () => setMarquee(!viewerStore.get().marquee),
  },
  zoomSelection: {
    shortcut: { label: "Zoom to selection", group: "View", keys: ["Shift+Z"] },
    needs: ["sheet"],
    sheet: { label: "Zoom to", icon: "zoomSelection", key: "zoomSelection" },
    run: () => zoomToSelection(),
  },
  rotateCw: {
    menu: "Rotate &clockwise",
    shortcut: { label: "Rotate view clockwise", group: "View", keys: ["Ctrl+Shift+="] },
    needs: ["sheet"],
    sheet: { label: "Rotate view", icon: "rotateCw" },
    // Clockwise is positive, so `rotateCcw` passes -90. This turns the view; the menu over the
    // sheet has separate rows from `pageCommand` that turn the page.
    run: () => rotateView(90),
  },
  rotateCcw: {
    menu: "Rotate co&unterclockwise",
    shortcut: { label: "Rotate view counterclockwise", group: "View", keys: ["Ctrl+Shift+-"] },
    needs: ["sheet"],
    run: () => rotateView(-90),
  },

  prevPage: {
    shortcut: { label: "Previous page", group: "Navigate", keys: ["PageUp", "Ctrl+ArrowUp"] },
    needs: ["sheet"],
    // Page numbers start at 1 and aren't checked against the document here: from page 1 this asks
    // for 0, and `nextPage` on the last page asks for one past the end. The limits are left to
    // `goTo`.
    run: () => goTo(appStore.get().page - 1),
  },
  nextPage: {
    shortcut: { label: "Next page", group: "Navigate", keys: ["PageDown", "Ctrl+ArrowDown"] },
    needs: ["sheet"],
    run: () => goTo(appStore.get().page + 1),
  },
  firstPage: {
    shortcut: { label: "First page", group: "Navigate", keys: ["Home"] },
    needs: ["sheet"],
    run: () => goTo(1),
  },
  lastPage: {
    shortcut: { label: "Last page", group: "Navigate", keys: ["End"] },
    needs: ["sheet"],
    // With numbers that start at 1 the count is also the last page's number: 12 for a document of
    // 12 pages.
    run: () => goTo(appStore.get().doc.pages.length),
  },
  prevView: {
    menu: "Previo&us view",
    shortcut: { label: "Previous view", group: "Navigate", keys: ["Alt+ArrowLeft"] },
    needs: ["sheet"],
    run: () => stepPlaceHistory("back"),
  },
  nextView: {
    menu: "Ne&xt view",
    shortcut: { label: "Next view", group: "Navigate", keys: ["Alt+ArrowRight"] },
    needs: ["sheet"],
    run: () => stepPlaceHistory("forward"),
  },
  autoScroll: {
    menu: "&Automatically scroll",
    shortcut: { label: "Automatically scroll", group: "View", keys: ["Ctrl+Shift+H"] },
    needs: ["sheet"],
    // Whether it scrolls is asked of the scrolling itself, not of `viewerStore`. While it does,
    // `handleViewKey` takes Escape and the up and down arrows before any command sees them.
    run: () => (isAutoScrolling() ? stopAutoScroll() : startAutoScroll()),
  },
  articles: { menu: "A&rticles...", needs: ["sheet"], run: () => openDialog("articles") },
  nextTab: {
    menu: "&Next drawing",
    shortcut: { label: "Next drawing tab", group: "Navigate", keys: ["Ctrl+Alt+ArrowRight"] },
    run: () => showNeighbour(1),
  },
  prevTab: {
    menu: "Pre&vious drawing",
    shortcut: { label: "Previous drawing tab", group: "Navigate", keys: ["Ctrl+Alt+ArrowLeft"] },
    run: () => showNeighbour(-1),
  },

  fullScreen: {
    menu: "&Full screen",
    shortcut: { label: "Full screen", group: "View", keys: ["F11"] },
    run: () => toggleFullScreen(),
  },
  presentation: {
    menu: "Pr&esentation",
    shortcut: { label: "Presentation", group: "View", keys: ["Ctrl+Enter"] },
    needs: ["sheet"],
    // While a presentation is on, `handleViewKey` returns before it looks for commands, so from
    // the keyboard it is Escape that ends it, not this toggle.
    run: () => setPresentation(!viewerStore.get().presentation),
  },
  readMode: {
    menu: "Rea&d mode",
    shortcut: { label: "Read mode", group: "View", keys: ["Ctrl+H"] },
    needs: ["sheet"],
    run: () => setReadMode(!viewerStore.get().readMode),
  },
  hideMarkups: {
    menu: "&Hide markups",
    shortcut: { label: "Hide markups", group: "View", keys: [] },
    needs: ["sheet"],
    isOn: ({ hidesMarkups }) => hidesMarkups,
    help: hideMarkupsNote,
    // The state is asked for before and after, because only a real change is announced. From shown
    // to hidden, `wasHiding` is false, `setHideAll(true)` runs, and "Markups hidden" is read out.
    // Where no hook is set, both answers are undefined: `setHideAll(true)` is still called, but
    // nothing is announced.
    run: () => {
      const wasHiding = hiddenMarkupHooks.hideMarkups?.();
      setHideAll(!wasHiding);
      const isHiding = hiddenMarkupHooks.hideMarkups?.();
      if (isHiding !== wasHiding) announceLive(isHiding ? "Markups hidden" : "Markups shown");
    },
  },
  colours: { menu: "Customise &colours...", run: () => openSettings("appearance") },
  manageProfiles: { menu: "&Manage profiles...", run: () => openSettings("profiles") },

  help: {
    menu: "Help &topics",
    shortcut: { label: "Help", group: "View", keys: ["F1"] },
    run: toggleHelp,
  },
  commandSearch: {
    menu: "&Find a command...",
    shortcut: { label: "Find a command", group: "Edit", keys: ["Ctrl+Shift+K"] },
    run: openCommandSearch,
  },
  shortcuts: {
    menu: "&Keyboard shortcuts",
    shortcut: { label: "Show keyboard shortcuts", group: "View", keys: ["?"] },
    run: openShortcuts,
  },
  checkForUpdates: { menu: "Check for &updates...", run: () => askShell("checkForUpdates") },
  about: { menu: "&About Quorvel PDF", run: () => askShell("about") },
  reload: {
    menu: "Reload",
    shortcut: { label: "Reload (development copy)", group: "View", keys: ["Ctrl+R"] },
    // `shortcutCommands` lists the keys of this and of `devTools` only for a desktop shell with
    // `dev` set that isn't on a Mac.
    run: () => askShell("reload"),
  },
  devTools: {
    menu: "Developer tools",
    shortcut: { label: "Developer tools (development copy)", group: "View", keys: ["Ctrl+Shift+I"] },
    run: () => askShell("devTools"),
  },
} satisfies CommandTable;

/**
 * The two tab commands state no `needs`, so the check for another drawing is made here. With one
 * tab or none the person gets a message and neither the shown drawing nor the tabs are touched.
 */
function showNeighbour(steps: 1 | -1): void {
  if (viewerStore.get().tabs.tabs.length > 1) {
    showDrawing();
    cycle(steps);
  } else showToast("No other drawing is open.");
}

/**
 * The table names this function directly, as it does `toggleHelp` and `openCommandSearch`. That
 * works above their declarations because function declarations are hoisted; as `const` arrows down
 * here they would throw while the module loads.
 */
function openShortcuts(): void {
  openDialog("shortcuts");
  typeAhead(FIRST_IN_DIALOG);
}

/**
 * `helpField` is cleared both on opening and on closing, so that help opened this way doesn't show
 * the field that `helpsWithField` in `viewKeys.ts` set earlier. The search field gets the typing
 * only on opening; after closing there is none to find.
 */
function toggleHelp(): void {
  const help = !viewerStore.get().help;
  viewerStore.set({ help, helpField: null });
  if (help) typeAhead('[aria-label="Search help"]');
}

/**
 * From the keyboard this isn't reached while a modal dialog is open: `runsCommand` takes the key
 * and does nothing with it.
 */
function openCommandSearch(): void {
  openDialog("commands");
  typeAhead(".command-search input");
}
