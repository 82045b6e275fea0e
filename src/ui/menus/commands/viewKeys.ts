import { matchShortcut } from "@app/model/shortcuts/overrides";
import { canMeanText, editsText, isTextEntryTarget, keyFromEvent } from "@app/model/shortcuts/shortcutKeys";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { goTo } from "@app/state/engine-access/engineCommands";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { openMenuByKey } from "@app/ui/sheet/menu-actions/menuKey";
import { setMarquee } from "@app/ui/sheet/pointer-input/marqueeZoom";
import { clearTextSelection } from "@app/ui/sheet/pointer-input/textSelection";
import { endArticleReading, isReadingArticle, stepArticle } from "@app/ui/sheet/view-modes/articleReading";
import { changeAutoScrollSpeed, isAutoScrolling, stopAutoScroll } from "@app/ui/sheet/view-modes/autoScroll";
import { setPresentation } from "@app/ui/sheet/view-modes/presentation";
import { readModeBlocksKey, setReadMode } from "@app/ui/sheet/view-modes/readMode";
import { isDialogBegun } from "@app/widgets/dialog-shell/begunDialog";
import { accessibleFieldLabel, isFocusByKey, isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import { leavesBar } from "@app/widgets/view-aids/drawingPlace";
import { isUnderComparison, runCommand } from "./runCommand";
import { sheetKeyCommands, shortcutCommands, zoomKeyCommands } from "./shortcuts";

/**
 * The first to see each key of the window. True when it took the key; then nobody else acts on it.
 *
 * What the view is doing comes first: scrolling by itself, an article, read mode, a presentation. Then Escape closes
 * what is open over the sheet, and at last come the commands with a key.
 */
export function handleViewKey(event: KeyboardEvent): boolean {
  const { readMode, presentation } = viewerStore.get();
  const isTyping = isFieldsKey(event);
  if (isAutoScrolling() && steersScrolling(event, isTyping)) return take(event);
  const turnsPages = !isTyping && !isModalOpen(); // texts and a dialog's buttons need the same keys
  if (isReadingArticle() && turnsPages && stepsThroughArticle(event)) return take(event);
  if (readMode && !isTyping) {
    if (event.key === "Escape") setReadMode(false);
    if (event.key === "Escape" || readModeBlocksKey(event)) return take(event);
  }
  // Letters would choose tools there, and others change what nobody is at work on.
  if (presentation) return turnsPages && (presents(event) || readModeBlocksKey(event)) && take(event);
  if (event.key === "Escape" && closesOverlay(event)) return true;
  if (isTyping) return !canMeanText(event) && (helpsWithField(event) || runsCommand(event));
  return opensMenu(event) || runsCommand(event);
}

/**
 * Whether a pressed key is meant for the field that has it. A box that was ticked or slid with the pointer leaves letters to
 * the tools. Whoever reached it by a key may be filling in a form, or hear the page read out by letters.
 */
export function isFieldsKey(event: KeyboardEvent): boolean {
  const { target } = event;
  if (!isTextEntryTarget(target)) return false;
  const isTextless = target instanceof HTMLInputElement && !editsText(target);
  return !isTextless || isFocusByKey() || !isLetter(event);
}

function isLetter({ key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return /^[a-z]$/i.test(key) && !ctrlKey && !metaKey;
}

function take(event: KeyboardEvent): true {
  event.preventDefault();
  return true;
}

/** In a text the arrows do nothing, so that the page doesn't scroll by them either. */
function steersScrolling({ key }: KeyboardEvent, isTyping: boolean): boolean {
  if (key === "Escape") stopAutoScroll();
  else if (key !== "ArrowUp" && key !== "ArrowDown") return false;
  else if (!isTyping) changeAutoScrollSpeed(key === "ArrowDown" ? 1 : -1);
  return true;
}

function stepsThroughArticle({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey || altKey) return false;
  if (key === "Enter") stepArticle(shiftKey ? -1 : 1);
  else if (key === "Escape") endArticleReading();
  else return false;
  return true;
}

const NEXT_PAGE = ["ArrowRight", "ArrowDown", "PageDown", " ", "Enter"];
const PREVIOUS_PAGE = ["ArrowLeft", "ArrowUp", "PageUp", "Backspace"];

/** A button that was reached by a key, such as "Exit", is pressed by them. */
const PRESSES_BUTTON = [" ", "Enter"];

function presents({ key, target }: KeyboardEvent): boolean {
  const { page, doc } = appStore.get();
  const isOnButton = target instanceof Element && target.closest("button") !== null;
  if (isOnButton && isFocusByKey() && PRESSES_BUTTON.includes(key)) return false;
  if (key === "Escape") setPresentation(false);
  else if (NEXT_PAGE.includes(key)) goTo(page + 1);
  else if (PREVIOUS_PAGE.includes(key)) goTo(page - 1);
  else if (key === "Home") goTo(1);
  else if (key === "End") goTo(doc.pages.length);
  else return false;
  return true;
}

function closesOverlay(event: KeyboardEvent): boolean {
  const { menu, linkDialog, linkConfirm, dialog, audio, marquee, textSelection } = viewerStore.get();
  if (menu || linkDialog || linkConfirm || dialog || audio) {
    if (audio) URL.revokeObjectURL(audio.url);
    viewerStore.set({ menu: null, linkDialog: null, linkConfirm: null, dialog: null, audio: null });
    return take(event);
  }
  if (leavesBar(event)) return false;
  if (marquee) setMarquee(false);
  else if (textSelection) clearTextSelection();
  else return false;
  return true;
}

/** Help has a word to say about a text field. */
function helpsWithField(event: KeyboardEvent): boolean {
  const match = matchShortcut(shortcutCommands(), viewerStore.get().shortcuts, keyFromEvent(event));
  if (match.kind !== "command" || match.id !== "help") return false;
  const field = document.activeElement;
  const isInHelp = Boolean(field?.closest('[aria-label="Help"]'));
  viewerStore.set({ help: !isInHelp, helpField: isInHelp ? null : accessibleFieldLabel(field) });
  return take(event);
}

/** A page's picture has a menu of its own: the browser turns the key into a right click there. */
const HAS_OWN_MENU = ".pages .pick";

function opensMenu(event: KeyboardEvent): boolean {
  const isMenuKey = event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey);
  if (event.target instanceof Element && event.target.matches(HAS_OWN_MENU)) return false;
  return isMenuKey && openMenuByKey() && take(event);
}

/** A dialog closes with its drawing. */
const LEAVING: readonly string[] = ["nextTab", "prevTab", "closeDoc"];

function runsCommand(event: KeyboardEvent): boolean {
  const match = matchShortcut(shortcutCommands(), viewerStore.get().shortcuts, keyFromEvent(event));
  if (match.kind === "pass") return false;
  if (match.kind === "command") {
    // Its field could get no letters there.
    if (match.id === "commandSearch" && isModalOpen()) return take(event);
    if ((zoomKeyCommands.has(match.id) || isLetter(event)) && isModalOpen()) return false; // what lies behind stays as it is
    if (sheetKeyCommands.has(match.id) && isModalOpen()) return take(event);
    if (LEAVING.includes(match.id) && isDialogBegun()) {
      showToast("Close this dialog first: what you typed in it would be lost.");
      return take(event);
    }
    // The keys that scroll do so in the comparison.
    if (isUnderComparison(match.id)) return (event.ctrlKey || event.metaKey) && take(event);
    runCommand(match.id);
  }
  return take(event);
}
