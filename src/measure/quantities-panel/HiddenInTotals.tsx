import { hiddenMarkupIdSet } from "@app/drawings/exporting/hiddenMarkups";
import { useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Notice } from "@app/widgets/notices";

interface HiddenInTotalsProps {
  /** Those of all measured markups. */
  readonly ids: readonly string[];
}

/** Totals on the screen are those of the whole drawing. Files and legends leave out what is hidden, and have others then. */
export function HiddenInTotals({ ids }: HiddenInTotalsProps) {
  // What is hidden changes with these, and with the rows that the ids are from.
  useAppStore(({ layers }) => layers);
  useCommentPanelStore((state) => state);
  const hidden = hiddenMarkupIdSet();
  const count = ids.filter((id) => hidden.has(id)).length;
  return count > 0 && <Notice tone="info" text={`Includes ${countText(count, "hidden markup")}.`} />;
}
