import { isOffered } from "@app/state/isOffered";
import { tidySeparators } from "@app/ui/menus/tidySeparators";
import type { MenuRow } from "@app/widgets/menu";

/** The rows of a menu whose commands are there. */
export function offeredRows(rows: readonly MenuRow[]): readonly MenuRow[] {
  return tidySeparators(rows.filter((row) => row === "separator" || "heading" in row || isOffered(row.id)));
}
