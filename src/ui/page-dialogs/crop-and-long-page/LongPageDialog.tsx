/*
 * Asks which pages to stack and whether the result becomes a new drawing or takes their place. The
 * range field starts from the pages handed in and its parsed pages go to the command with the
 * chosen mode. While another page command is busy the buttons are told so, and an empty range
 * disables stacking.
 */
import { type LongPageMode, makeLongPage } from "@app/commands/pages/long-page/makeLongPage";
import { countText } from "@app/model/wording";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { PageRangeField, usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { RadioRows } from "@app/widgets/field/choices";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useState } from "react";

/** Puts pages under each other on one page. */
export function LongPageDialog({ pages }: { readonly pages: readonly PageNumber[] }) {
  const range = usePageRangeText(pages);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [mode, setMode] = useState<LongPageMode>("new");
  const count = range.pages.length;
  // The command answers true once it is done. Otherwise the dialog stays open, with range and mode
  // kept for another try.
  const stack = () => void makeLongPage(range.pages, mode).then((isDone) => isDone && closePageDialog());
  return (
    <DialogShell
      title="One long page"
      onClose={closePageDialog}
      footer={
        <DialogButtons onCancel={closePageDialog} busy={isBusy} disabled={count === 0} onClick={stack}>
          Stack {count > 0 && countText(count, "page")}
        </DialogButtons>
      }
    >
      <PageRangeField label="Pages" range={range} />
      <RadioRows
        label="Result"
        value={mode}
        onChange={setMode}
        choices={[
          { value: "new", label: "As a new drawing" },
          { value: "replace", label: "Replace these pages" },
        ]}
      />
    </DialogShell>
  );
}
