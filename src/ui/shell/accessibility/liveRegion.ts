import { type OcrProgress, ocrStore } from "@app/commands/ocr/ocrStore";
import { isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { ownPageLabel } from "@app/state/app-store/pageLabels";
import { frontDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { shownName } from "@app/state/viewer-store/viewerStore";
import { announceLive, openLiveRegion } from "@app/widgets/view-aids/announceLive";
import { drawingPlace } from "@app/widgets/view-aids/drawingPlace";
import { MESSAGE_KEY } from "./skipLink";

/** A page that is only passed on the way to another isn't spoken. */
const PAGE_REST_MS = 250;

/** Results, prompts and notices. Those that say themselves how they are spoken need nobody else. */
const STATUS = "[role='status']:not([aria-live])";
/** What goes again at once isn't spoken, and what a dialog holds comes after its title. */
const STATUS_REST_MS = 400;
/** From then on screen readers follow what it says by themselves. */
const STATUS_HEARD_MS = 200;

/**
 * Speaks which drawing and which page has come, toasts, statuses that come with their text, and how far reading scanned pages
 * is. Gives the function that ends it.
 */
export function installLiveRegion(): () => void {
  const closeRegion = openLiveRegion();
  const offDrawing = onOtherDrawing((drawing) => {
    announceLive(`${shownName(drawing)}, ${countText(appStore.get().doc.pages.length, "page")}`);
  });
  let lastPage = appStore.get().page;
  let pageRest: ReturnType<typeof setTimeout> | undefined;
  const offPages = appStore.subscribe(() => {
    const { doc: shown, page } = appStore.get();
    if (shown.phase !== "ready" || page === lastPage) return;
    lastPage = page;
    clearTimeout(pageRest);
    pageRest = setTimeout(() => announceLive(pageAnnouncement()), PAGE_REST_MS);
  });
  let lastToast = appStore.get().toast?.id;
  const offToasts = appStore.subscribe(() => {
    const { toast } = appStore.get();
    if (!toast || toast.id === lastToast) return;
    lastToast = toast.id;
    const isHeard = toast.kind === "error" && !document.querySelector("dialog:modal");
    if (isHeard) return; // errors are alerts already, but none is heard from behind a dialog
    announceLive(toast.action ? `${toast.text} ${toast.action.label}: ${MESSAGE_KEY}.` : toast.text);
  });
  let before: OcrProgress = ocrStore.get();
  const offOcr = ocrStore.subscribe(() => {
    const now = ocrStore.get();
    announceLive(ocrAnnouncement(before, now));
    before = now;
  });
  const offStatuses = speakNewStatuses();
  window.addEventListener("keydown", speakMove, true);
  return () => {
    offDrawing();
    offStatuses();
    window.removeEventListener("keydown", speakMove, true);
    clearTimeout(pageRest);
    offPages();
    offToasts();
    offOcr();
    closeRegion();
  };
}

/** Who wants to scroll may not know that the arrow keys move what is selected. A key that is held says it once. */
function speakMove({ key, target, repeat }: KeyboardEvent): void {
  if (repeat) return;
  const { selection } = appStore.get();
  const isOnSheet = target instanceof Node && drawingPlace()?.input.contains(target) && !isTextEntryTarget(target);
  if (!key.startsWith("Arrow") || selection.length === 0 || !isOnSheet) return;
  const drawing = frontDrawing();
  const before = drawing?.changes;
  setTimeout(() => {
    if (drawing === frontDrawing() && drawing?.changes !== before)
      announceLive(`${countText(selection.length, "markup")} moved.`);
  });
}

/** Screen readers follow what a status says, and take no notice of what it holds when it comes onto the page. */
function speakNewStatuses(): () => void {
  /** With the moment when each came. */
  const come = new Map<HTMLElement, number>();
  let rest: ReturnType<typeof setTimeout> | undefined;
  const speak = () => {
    for (const status of come.keys()) {
      const isShown = () => status.isConnected && status.checkVisibility();
      // biome-ignore lint/performance/useDomNodeTextContent: it keeps the cells of tables and the names of buttons apart
      if (isShown()) announceLive(status.innerText.replace(/\s+/g, " ").trim(), isShown);
    }
    come.clear();
  };
  const changes = new MutationObserver((records) => {
    const now = performance.now();
    // What it says by now is heard already.
    for (const [status, since] of come)
      if (now - since > STATUS_HEARD_MS && records.some(({ target }) => status.contains(target))) come.delete(status);
    const before = come.size;
    for (const node of records.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(node instanceof HTMLElement)) continue;
      if (node.matches(STATUS)) come.set(node, now);
      for (const status of node.querySelectorAll<HTMLElement>(STATUS)) come.set(status, now);
    }
    if (come.size === before) return;
    clearTimeout(rest);
    rest = setTimeout(speak, STATUS_REST_MS);
  });
  changes.observe(document.body, { childList: true, characterData: true, subtree: true });
  return () => {
    changes.disconnect();
    clearTimeout(rest);
  };
}

function pageAnnouncement(): string {
  const { doc, page } = appStore.get();
  const place = `Page ${page} of ${doc.pages.length}`;
  const label = ownPageLabel(doc, page);
  return label ? `${label}. ${place}` : place;
}

/** What a step of reading scanned pages is worth saying; "" for most. */
export function ocrAnnouncement(before: OcrProgress, now: OcrProgress): string {
  const total = now.progress.length;
  const count = (state: OcrProgress["progress"][number]["state"]) => {
    return now.progress.filter((page) => page.state === state).length;
  };
  if (total === 0) return "";
  const done = count("done");
  if (now.running) {
    const page = pageBeingRead(now);
    if (page === undefined || (before.running && page === pageBeingRead(before))) return "";
    return `OCR reading page ${page}${total > 1 ? `, ${done} of ${total} pages read` : ""}`;
  }
  if (!before.running) return "";
  const result = `${done} of ${total} ${total === 1 ? "page" : "pages"} read`;
  if (count("cancelled") > 0) return `OCR stopped: ${result}`;
  const failed = count("failed");
  return `OCR finished: ${result}${failed > 0 ? `, ${failed} failed` : ""}`;
}

function pageBeingRead({ progress }: OcrProgress): number | undefined {
  return progress.find(({ state }) => state === "reading")?.page;
}
