import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { withGroupParent } from "../../selection/markupSelection";
import type { DrawingTool } from "../base/drawingTool";

/** Stores a markup in one change with the head of its group, where it has one. */
export function addWithHead(tool: DrawingTool, markup: Annotation, head: Annotation | null): void {
  const { context, events } = tool;
  if (!context) return;
  const markups = head ? [head, withGroupParent(markup, head.id)] : [markup];
  const stored = context.store.add(markups, { source: "create" });
  context.history?.flush();
  for (const annotation of stored) {
    events?.emit("annotation-added", { tool, annotation });
    context.requestRedraw(annotation.page);
  }
}
