/** What the OCR dialog does beside reading. */
import { dragArea } from "@app/commands/ocr/dragArea";
import { findPagesWithoutText, knownPagesWithoutText } from "@app/commands/ocr/ocrPages";
import { cancelOcr, isReadDrawingInFront, writeOcrWords } from "@app/commands/ocr/ocrRun";
import { NOTHING_LISTED, ocrStore } from "@app/commands/ocr/ocrStore";
import { reviewedWords } from "@app/commands/ocr/reviewList";
import { appStore } from "@app/state/app-store/appStore";
import { saveSavedTextCorrections } from "./savedText";

/** Words that wait to be checked are still there when the dialog was closed over them: reading them took long. */
export function openOcrDialog(): void {
  const { running, progress, listed } = ocrStore.get();
  if (listed && isReadDrawingInFront()) {
    ocrStore.set({ open: true, error: null, picking: false });
    return;
  }
  const choice = isOnlyThisPageWithoutText() ? "current" : "all";
  ocrStore.set({
    open: true,
    choice,
    error: null,
    picking: false,
    progress: running ? progress : [],
    ...NOTHING_LISTED,
  });
  if (knownPagesWithoutText() === null) void chooseOnceKnown();
}

/** Only while the person has chosen nothing else. */
async function chooseOnceKnown(): Promise<void> {
  await findPagesWithoutText();
  const { open, running, choice } = ocrStore.get();
  if (open && !running && choice === "all" && isOnlyThisPageWithoutText()) ocrStore.set({ choice: "current" });
}

function isOnlyThisPageWithoutText(): boolean {
  const noText = knownPagesWithoutText();
  return noText?.length === 1 && noText[0] === appStore.get().page;
}

export function closeOcrDialog(): void {
  cancelOcr();
  ocrStore.set({ open: false });
}

/** Closes the dialog, and drops the words that it lists. */
export function dropOcrWords(): void {
  closeOcrDialog();
  ocrStore.set(NOTHING_LISTED);
}

/** The dialog makes room while the person drags a box on a page. */
export async function pickOcrArea(): Promise<void> {
  ocrStore.set({ open: false, picking: true });
  const picked = await dragArea("Drag over the part to read. Esc to cancel.");
  if (picked === "replaced" || !ocrStore.get().picking) return;
  const area = picked && { page: picked.page, ...picked.rect };
  ocrStore.set({ open: true, picking: false, ...(area && { area, choice: "area", error: null }) });
}

export function setReviewEdit(id: number, text: string): void {
  ocrStore.set(({ edits }) => ({ edits: new Map(edits).set(id, text), error: null }));
}

export async function saveReviewedWords(): Promise<void> {
  const { saved, listed, edits } = ocrStore.get();
  if (saved) await saveSavedTextCorrections();
  else if (listed) await writeOcrWords(reviewedWords(listed, edits));
}
