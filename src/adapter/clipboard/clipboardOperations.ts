import { isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { onCopied } from "@app/state/copyText";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClipboardOperations, PastePosition } from "@app/state/engine-access/operations/clipboard";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { Adapter } from "../engine/adapter";
import { tellIfHidden } from "../markups/creation/hiddenLayer";
import { cleanPastedText, MARKUPS_TYPE, pictureIn } from "./clipboardData";
import { pictureTypes } from "./pastedPictures";
import { pastePosition, placePicture, placeText } from "./placePasted";

/** How long a press of the paste key waits for the paste event that mostly follows it. */
const PASTE_EVENT_MS = 250;
const MIDDLE_BUTTON = 1;

type Place = PastePosition | null;

/**
 * Copying and pasting by the system's clipboard. Markups stay in the page: the clipboard only says that they were copied,
 * and holds their texts for other programs.
 */
export function clipboardOperations(adapter: Adapter): ClipboardOperations {
  /** Markups were copied here, and nothing else since, here or in another window: nothing newer is on the clipboard. */
  let copiedLast = false;
  let pointer: Point | null = null;
  let fallback: ReturnType<typeof setTimeout> | undefined;
  /** A command that asked the browser to paste. */
  let request: { readonly position: Place; isHandled: boolean } | null = null;

  const isReady = () => appStore.get().doc.phase === "ready";
  const selected = () => adapter.engineHandles()?.markup?.selection.annotations ?? [];

  function copyIntoPage(): boolean {
    const count = callEngine("Copying", () => adapter.copySelected()) ?? 0;
    if (count === 0) return false;
    showToast(`Copied ${count} markup${count === 1 ? "" : "s"}.`);
    copiedLast = true;
    return true;
  }

  function writeClipboard(event: ClipboardEvent): void {
    const texts = selected().flatMap((markup) => (markup.type === "freetext" ? [markup.contents] : []));
    event.clipboardData?.setData(MARKUPS_TYPE, String(selected().length));
    event.clipboardData?.setData("text/plain", texts.filter((text) => text.trim() !== "").join("\n"));
    event.preventDefault();
  }

  function pasteMarkups(position: Place = null): void {
    const count = callEngine("Pasting", () => adapter.paste(position));
    if (count === 0) showToast("Nothing to paste. Copy markups, text or an image first.");
    if (!count) return;
    announceLive(`${countText(count, "markup")} pasted.`);
    tellIfHidden(selected());
    adapter.askAboutScale(selected()); // copied measurements keep their scale
  }

  function pasteData(data: DataTransfer, position: Place): void {
    // Another window may have copied them: this one has only their texts.
    const holdsMarkups = copiedLast || (data.types.includes(MARKUPS_TYPE) && adapter.state.clipboard !== null);
    const picture = holdsMarkups ? null : pictureIn(data);
    const text = holdsMarkups || picture ? null : cleanPastedText(data.getData("text/plain"));
    if (picture) void callEngine("Pasting", () => adapter.placeImageAsStamp(picture, position));
    else if (text) callEngine("Pasting", () => adapter.pasteText(text, position));
    else pasteMarkups(position);
  }

  /** For browsers that deliver no paste event. */
  async function pasteByReading(position: Place): Promise<void> {
    const drawing = frontDrawing();
    const found = await readClipboard();
    if (!isReady() || frontDrawing() !== drawing) return; // what was asked to be pasted there belongs nowhere else
    if (found instanceof Blob) void callEngine("Pasting", () => adapter.placeImageAsStamp(found, position));
    else if (found) callEngine("Pasting", () => adapter.pasteText(found, position));
    else pasteMarkups(position);
  }

  function takePaste(event: ClipboardEvent): void {
    const { clipboardData } = event;
    if (!clipboardData || !isReady()) return;
    const isTyping = !request && isTextEntryTarget(event.target);
    if (isTyping && clipboardData.getData("text/plain") === "" && pictureIn(clipboardData))
      showToast("Pictures go on the sheet: click it, then paste.");
    if (event.defaultPrevented || (!request && isElsewhere(event.target))) return;
    clearTimeout(fallback);
    event.preventDefault();
    if (request) request.isHandled = true;
    pasteData(clipboardData, request?.position ?? null);
  }

  function takeCopy(event: ClipboardEvent): void {
    const isText = (window.getSelection()?.toString() ?? "") !== "";
    if (event.defaultPrevented || isText || isElsewhere(event.target)) forgetCopied();
    else if (isReady() && selected().length > 0 && copyIntoPage()) writeClipboard(event);
  }

  const forgetCopied = () => {
    copiedLast = false;
  };

  const positionFor = (position: Place | undefined) => position ?? pastePosition(adapter, pointer);

  return {
    installClipboard() {
      const listening = new AbortController();
      const { signal } = listening;
      const notePointer = ({ clientX, clientY }: PointerEvent) => {
        pointer = { x: clientX, y: clientY };
      };
      document.addEventListener("paste", takePaste, { signal });
      document.addEventListener("copy", takeCopy, { signal });
      window.addEventListener("mouseup", keepFromPasting, { signal, capture: true });
      document.addEventListener("cut", forgetCopied, { signal });
      window.addEventListener("blur", forgetCopied, { signal });
      const stopFollowing = onCopied(forgetCopied);
      for (const name of ["pointermove", "pointerdown"] as const) {
        window.addEventListener(name, notePointer, { signal, capture: true, passive: true });
      }
      return () => {
        listening.abort();
        stopFollowing();
        clearTimeout(fallback);
      };
    },

    copyMarkups() {
      if (selected().length === 0 || !copyIntoPage()) return;
      const write = (event: ClipboardEvent) => {
        event.stopImmediatePropagation();
        writeClipboard(event);
      };
      window.addEventListener("copy", write, { capture: true, once: true });
      try {
        document.execCommand("copy");
      } finally {
        window.removeEventListener("copy", write, { capture: true });
      }
    },

    pasteByKey(event) {
      clearTimeout(fallback);
      if (copiedLast) {
        event.preventDefault();
        pasteMarkups();
        return;
      }
      const drawing = frontDrawing();
      fallback = setTimeout(() => frontDrawing() === drawing && void pasteByReading(null), PASTE_EVENT_MS);
    },

    pasteFromClipboard(position = null) {
      if (copiedLast) {
        pasteMarkups(position);
        return;
      }
      const asked = { position, isHandled: false };
      request = asked;
      try {
        document.execCommand("paste");
      } finally {
        request = null;
      }
      if (!asked.isHandled) void pasteByReading(position);
    },

    async placeImageAsStamp(picture, position) {
      adapter.requireMarkupEngine();
      const place = positionFor(position);
      if (place) await placePicture(adapter, picture, place);
    },
    pasteText(text, position) {
      adapter.requireMarkupEngine();
      const place = positionFor(position);
      if (place) placeText(adapter, text, place);
    },
  };
}

/** On Linux the middle button pastes when it is let go. Here it moves the page and closes tabs, and pastes in fields alone. */
function keepFromPasting(event: MouseEvent): void {
  if (event.button === MIDDLE_BUTTON && !isTextEntryTarget(event.target)) event.preventDefault();
}

/** Fields, dialogs and menus have a clipboard of their own. */
function isElsewhere(target: EventTarget | null): boolean {
  if (isTextEntryTarget(target)) return true;
  return target instanceof Element && target.closest("[role=dialog], [role=alertdialog], [role=menu], dialog") !== null;
}

/** The first picture on the clipboard, else its text. What the browser refuses to tell is none. */
async function readClipboard(): Promise<Blob | string | null> {
  try {
    if (!navigator.clipboard.read) return cleanPastedText(await navigator.clipboard.readText());
    const items = await navigator.clipboard.read();
    for (const item of items) {
      const type = item.types.find((name) => pictureTypes.includes(name));
      if (type) return await item.getType(type);
    }
    for (const item of items) {
      if (!item.types.includes("text/plain")) continue;
      const text = cleanPastedText(await (await item.getType("text/plain")).text());
      if (text) return text;
    }
  } catch {
    // Nobody was asked, or somebody said no.
  }
  return null;
}
