import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";

/** Both are told when they fail. */
export function undoCommand(): void {
  const tools = frontDrawing() && currentAdapter().engineHandles()?.markup?.tools;
  if (!tools?.undoPoint()) void undo();
}

export function redoCommand(): void {
  void redo();
}
