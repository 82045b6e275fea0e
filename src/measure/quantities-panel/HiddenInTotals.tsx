import { hiddenMarkupIdSet } from "@app/drawings/exporting/hiddenMarkups";
import { useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Notice } from "@app/widgets/notices";

interface HiddenInTotalsProps {
  /** Those of all measured markups. Asked for only while something is hidden. */
  readonly idsOf: () => readonly string[];
}

/** Totals on the screen are those of the whole drawing. Files and legends leave out what is hidden, and have others then. */
export function HiddenInTotals({ idsOf }: HiddenInTotalsProps) {
  // What is hidden changes with these, and with the rows that the ids are from.
  useAppStore(({ layers }) => layers);
  useCommentPanelStore((state) => state);
  const hidden = hiddenMarkupIdSet();
  const count = hidden.size > 0 ? idsOf().filter((id) => hidden.has(id)).length : 0;
  return count > 0 && <Notice tone="info" text={`Includes ${countText(count, "hidden markup")}.`} />;
}
