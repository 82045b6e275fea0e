/*
 * Lets people choose by a click where waiting files are pinned. The bar names the files from the
 * page panel's store and can cancel, while the listeners on the window turn a short press on the
 * sheets into a point on a page. The files are then handed to the command that pins them, and the
 * box ends only when that reports success. Whoever starts the listening must call the returned
 * function to end it.
 */
import { pinFiles } from "@app/commands/pages/attachments";
import { endBox } from "@app/commands/pages/cropLabelsSelection";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { askOnSheet } from "@app/state/sheetAsk";
import { Button } from "@app/widgets/button/Button";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { CSSProperties } from "react";

/** A press that moves further is no click. In pixels. */
const LONGEST_WAY = 4;

/** Says which files wait for their place. */
export function PinBar({ place }: { readonly place: CSSProperties | undefined }) {
  const names = usePagePanelStore(({ box }) => box?.pin?.names) ?? [];
  const what = names.length === 1 ? names[0] : countText(names.length, "file");
  return (
    <section className="pop box-bar" style={place} aria-label="Pin files">
      <p title={names.join(", ")}>Click the page to place {what}</p>
      <Button onClick={endBox}>Cancel</Button>
    </section>
  );
}

/** Takes a click on the sheets for the place of the files. The answer ends that. */
export function followPinning(sheets: HTMLElement): () => void {
  let start: Point | null = null;
  const press = (event: PointerEvent) => {
    // Other buttons and presses outside the sheets pass untouched, so the bar's own Cancel still
    // works.
    if (event.button !== 0 || !(event.target instanceof Node) || !sheets.contains(event.target)) return;
    take(event);
    start = { x: event.clientX, y: event.clientY };
  };
  const release = (event: PointerEvent) => {
    if (!start) return;
    take(event);
    // Moving 3 across and 2 down is about 3.6 pixels and still a click; 3 and 3 is about 4.2 and
    // none.
    const isClick = Math.hypot(event.clientX - start.x, event.clientY - start.y) <= LONGEST_WAY;
    start = null;
    if (isClick) void pinAt(event.clientX, event.clientY);
  };
  // Listening on the window in the capture phase comes before the handlers of the sheets, and take
  // keeps the event from them.
  window.addEventListener("pointerdown", press, true);
  window.addEventListener("pointerup", release, true);
  sheets.classList.add("drawing-box");
  const endAsk = askOnSheet("point");
  return () => {
    endAsk();
    window.removeEventListener("pointerdown", press, true);
    window.removeEventListener("pointerup", release, true);
    sheets.classList.remove("drawing-box");
  };
}

function take(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

async function pinAt(x: number, y: number): Promise<void> {
  const place = engineInFront().clientToPdf(x, y);
  // After a click beside the pages or a failed pinning the box stays open, so another place can be
  // tried.
  if (!place) showToast("Click inside a page.", "error");
  else if (await pinFiles(place.page, place)) endBox();
}
