import { type OcrProgress, ocrStore } from "@app/commands/ocr/ocrStore";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";

/** The same text twice is only spoken twice when the region was empty in between. */
const PAUSE_MS = 30;

let region: HTMLElement | null = null;
let pending: ReturnType<typeof setTimeout> | undefined;
/** What came within the pause is spoken together. */
let waiting: string[] = [];

/** Speaks which drawing has come, toasts, and how far reading scanned pages is. Gives the function that ends it. */
export function installLiveRegion(): () => void {
  const element = document.createElement("div");
  element.className = "unseen";
  element.dataset.testid = "live-region";
  element.ariaLive = "polite";
  element.ariaAtomic = "true";
  document.body.append(element);
  region = element;

  const { doc, toast: first } = appStore.get();
  let lastName = doc.phase === "ready" ? doc.name : "";
  const offDrawing = appStore.subscribe(() => {
    const { phase, name, pages } = appStore.get().doc;
    if (phase === "empty") lastName = "";
    if (phase !== "ready" || name === lastName) return; // its pages were changed
    lastName = name;
    announceLive(`${name}, ${countText(pages.length, "page")}`);
  });
  let lastToast = first?.id;
  const offToasts = appStore.subscribe(() => {
    const { toast } = appStore.get();
    if (!toast || toast.id === lastToast) return;
    lastToast = toast.id;
    if (toast.kind !== "error") announceLive(toast.text); // errors are alerts already
  });
  let before: OcrProgress = ocrStore.get();
  const offOcr = ocrStore.subscribe(() => {
    const now = ocrStore.get();
    announceLive(ocrAnnouncement(before, now));
    before = now;
  });
  return () => {
    offDrawing();
    offToasts();
    offOcr();
    clearTimeout(pending);
    waiting = [];
    element.remove();
    if (region === element) region = null;
  };
}

export function announceLive(text: string): void {
  const element = region;
  if (!element || !text) return;
  element.textContent = "";
  clearTimeout(pending);
  if (!waiting.includes(text)) waiting.push(text);
  pending = setTimeout(() => {
    element.textContent = waiting.join(" ");
    waiting = [];
  }, PAUSE_MS);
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
