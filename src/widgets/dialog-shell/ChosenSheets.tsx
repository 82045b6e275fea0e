import { useSheetLabels } from "@app/state/panel-stores/hooks";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { chosenSheetsText } from "./chosenSheetsText";

/** Says beside a field for pages which sheets were understood. Nothing while there are none. */
export function ChosenSheets({ pages }: { readonly pages: readonly PageNumber[] | null }) {
  const text = chosenSheetsText(pages ?? [], useSheetLabels());
  return text ? <p className="quiet">{text}</p> : null;
}
