import { type OcrProgress, ocrStore } from "@app/commands/ocr/ocrStore";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { announceLive, openLiveRegion } from "@app/widgets/view-aids/announceLive";

/** Speaks which drawing has come, toasts, and how far reading scanned pages is. Gives the function that ends it. */
export function installLiveRegion(): () => void {
  const closeRegion = openLiveRegion();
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
    closeRegion();
  };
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
