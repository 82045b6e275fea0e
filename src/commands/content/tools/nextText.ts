import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { pointDistance } from "@quorvel/core/geometry/point";
import { openContentHandle, pageObjectsFor } from "../contentHandle";
import { openTextEditor, whileTypedAhead } from "../edit-commands/textEditor";
import { pageEditStore } from "../redaction-marks/pageEditStore";
import { topObjectAt } from "./draggedBoxes";

/** From the first press to the second, and in pixels. */
const DOUBLE_CLICK = { ms: 600, slip: 8 } as const;

/**
 * The press that ends the typing in a text may begin a double-click on the next one: people go from figure to figure like
 * that, and type on at once. The page takes no press while the first text is `written`, so the next one opens after that.
 */
export function openNextOnDoubleClick({ clientX: x, clientY: y }: PointerEvent, written: Promise<unknown>): void {
  const drawing = frontDrawing();
  const place = appStore.get().tool === "contentEdit" ? engineInFront().clientToPdf(x, y) : null;
  if (!place) return;
  const open = async () => {
    await written;
    await openContentHandle().catch(() => {}); // the list of texts then tells why
    if (frontDrawing() !== drawing || pageEditStore.get().editing) return;
    const page = place.page - 1;
    const object = topObjectAt(pageObjectsFor(page) ?? [], place);
    if (object?.kind === "text") openTextEditor(page, object);
  };
  const onDoubleClick = ({ clientX, clientY }: MouseEvent) => {
    if (pointDistance({ x: clientX, y: clientY }, { x, y }) <= DOUBLE_CLICK.slip) void whileTypedAhead(open);
  };
  const signal = AbortSignal.timeout(DOUBLE_CLICK.ms);
  window.addEventListener("dblclick", onDoubleClick, { capture: true, once: true, signal });
}
