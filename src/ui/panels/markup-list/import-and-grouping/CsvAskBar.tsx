/*
 * Asks whether the CSV rows that match no markup should be added as notes, and then runs the
 * import. The question carries the plan used for counting, but the import is given the CSV text
 * and the answer. Cancel and Escape close the bar without importing, and so does closing the
 * drawing it was asked about.
 */
import { countText } from "@app/model/wording";
import { closeWithDrawing } from "@app/state/drawing/front";
import { Button } from "@app/widgets/button/Button";
import { CheckRow } from "@app/widgets/field/choices";
import { useEscape } from "@app/widgets/popup/escape";
import { useEffect, useState } from "react";
import { applyCsvImport, type CsvQuestion } from "./csvImport";

interface CsvAskBarProps {
  readonly question: CsvQuestion;
  readonly onClose: () => void;
}

/** Asks about the rows of a CSV that are not in the drawing. */
export function CsvAskBar({ question: { name, text, plan, drawing }, onClose }: CsvAskBarProps) {
  // Off at first, so pressing Import without ticking the box adds no notes and applies only the
  // rest of the CSV.
  const [addsNew, setAddsNew] = useState(false);
  useEscape(true, onClose);
  // The rows of one drawing must not end up in another.
  useEffect(() => closeWithDrawing(onClose, drawing && new WeakRef(drawing)), [drawing, onClose]);
  // One count feeds both the noun and the verb: 1 gives "1 row is", 2 gives "2 rows are".
  const count = plan.newRows.length;
  const rows = countText(count, "row");
  const are = count === 1 ? "is" : "are";
  return (
    <fieldset className="notice question" aria-label="Import CSV">
      <p>
        <b>{name}</b>: {rows} {are} not in the document.
      </p>
      <CheckRow
        label={`Add ${rows} that ${are} not in the document`}
        note="(each becomes a sticky note at the top left of its page: the CSV has no shape to redraw)"
        value={addsNew}
        onChange={setAddsNew}
      />
      <div className="answers">
        <Button onClick={onClose}>Cancel</Button>
        <Button
          kind="primary"
          onClick={() => {
            applyCsvImport(text, addsNew);
            onClose();
          }}
        >
          Import
        </Button>
      </div>
    </fieldset>
  );
}
