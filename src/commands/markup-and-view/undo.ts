import { redo, undo } from "@app/drawings/undo-timeline";

/** Both are told when they fail. */
export function undoCommand(): void {
  void undo();
}

export function redoCommand(): void {
  void redo();
}
