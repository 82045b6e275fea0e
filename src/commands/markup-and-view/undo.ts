import { redo, undo } from "@app/drawings/undo-timeline/undoing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { WorkQueue } from "@quorvel/core/events/workQueue";

/** Changes of pages take their time to go back: keys pressed meanwhile count, too. */
const steps = new WorkQueue();

/** Both are told when they fail. */
export function undoCommand(): void {
  const tools = frontDrawing() && engineInFront().engineHandles()?.markup?.tools;
  if (!tools?.undoPoint()) takeStep(undo);
}

export function redoCommand(): void {
  takeStep(redo);
}

/** For a change that comes after the steps which the person has asked for before, and before those asked for since. */
export const inStepOrder = steps.run;

function takeStep(step: () => Promise<boolean>): void {
  const drawing = frontDrawing();
  void steps.run(() => frontDrawing() === drawing && step());
}
