import { redo, undo } from "@app/drawings/undo-timeline";
import { frontDrawing } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";

/** Both are told when they fail. */
export function undoCommand(): void {
  const tools = frontDrawing() && currentAdapter().engineHandles()?.markup?.tools;
  if (!tools?.undoPoint()) void undo();
}

export function redoCommand(): void {
  void redo();
}
