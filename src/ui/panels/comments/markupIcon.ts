/*
 * Finds the icon of a markup kind through the registered tool whose id has the same name.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import { type ToolKind, toolRegistry } from "@app/model/tool-registry/toolRegistry";
import type { MarkupKind } from "@quorvel/annotations/model/markupRecord";

const icons = new Map<ToolKind, IconName>(toolRegistry.map(({ id, icon }) => [id, icon]));

/** The drawing of the tool that makes such markups. */
export function markupIcon(kind: MarkupKind): IconName {
  // Points are the exception, with "geoPoint" as their tool. The cast admits kinds that have no
  // tool, and these get the rectangle.
  return icons.get(kind === "point" ? "geoPoint" : (kind as ToolKind)) ?? "rectangle";
}
