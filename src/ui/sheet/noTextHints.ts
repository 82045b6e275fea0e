import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { engineHandles } from "./menu-actions/selectedText";

/** On a scanned page copying and selecting text do nothing. These tell why. */

export async function hintNoTextCopy(): Promise<void> {
  const { page } = appStore.get();
  if (await isWithoutText(page)) showHint(page, "copy");
}

/** Shorter drags are clicks. */
const DRAG_PIXELS = 12;

/** The drawings and pages where it was told already. */
const told = new Set<string>();

/** Tells it once for each page when somebody drags over it as if to select text. The answer ends that. */
export function installNoTextDragHint(): () => void {
  let pressed: Point | null = null;
  const onDown = ({ target, button, isPrimary, clientX, clientY }: PointerEvent) => {
    // Fields are filled in there, drawn and moved: none of that selects text.
    const isOnSheet =
      target instanceof Element &&
      target.closest(".qv-fill-place, .qv-field, .viewport")?.matches(".viewport") === true;
    // A tool that is put away by its drag has selected nothing.
    const isSelecting = appStore.get().tool === "select";
    pressed = isOnSheet && isSelecting && button === 0 && isPrimary ? { x: clientX, y: clientY } : null;
  };
  const onUp = ({ clientX, clientY, isPrimary }: PointerEvent) => {
    const from = isPrimary ? pressed : null;
    pressed = null;
    if (!from || pointDistance(from, { x: clientX, y: clientY }) < DRAG_PIXELS) return;
    requestAnimationFrame(() => void hintNoTextDrag()); // by then it shows what the drag did
  };
  window.addEventListener("pointerdown", onDown, true);
  window.addEventListener("pointerup", onUp, true);
  return () => {
    window.removeEventListener("pointerdown", onDown, true);
    window.removeEventListener("pointerup", onUp, true);
  };
}

async function hintNoTextDrag(): Promise<void> {
  const { tool, selection, page, doc } = appStore.get();
  const isTextSelected = viewerStore.get().textSelection !== null || getSelection()?.isCollapsed === false;
  if (tool !== "select" || selection.length > 0 || isTextSelected) return;
  const key = `${page} ${doc.name}`;
  if (told.has(key) || !(await isWithoutText(page)) || told.has(key)) return;
  told.add(key);
  showHint(page, "select");
}

/** False as well when the text can't be read, and when the person has gone to another page meanwhile. */
async function isWithoutText(page: PageNumber): Promise<boolean> {
  const texts = engineHandles()?.text;
  const read = await texts?.get(page - 1).catch(() => null);
  const isStillThere = engineHandles()?.text === texts && appStore.get().page === page;
  return read != null && read.text.trim() === "" && isStillThere;
}

function showHint(page: PageNumber, what: "copy" | "select"): void {
  const place = appStore.get().doc.pages.length === 1 ? "This page" : `Page ${page}`;
  showToast(`${place} has no text to ${what}. Document tools, OCR can add it.`);
}
