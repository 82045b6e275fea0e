/*
 * Saves chosen pages as a drawing of their own, with or without their markups, and can delete them
 * here afterwards. The range field supplies the pages, and the two ticks go with them to the
 * command, which closes the dialog when it answers true.
 */
import { extractPages } from "@app/commands/pages/insert-replace-extract/extracting";
import { countText } from "@app/model/wording";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { PageRangeField, usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { CheckRow } from "@app/widgets/field/choices";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useState } from "react";

export function ExtractPagesDialog({ pages }: { readonly pages: readonly PageNumber[] }) {
  const range = usePageRangeText(pages);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [withMarkups, setWithMarkups] = useState(true);
  const [wantsRemoval, setWantsRemoval] = useState(false);
  const count = range.pages.length;
  // A drawing can't lose its last page, so removal is off once the range covers all: 10 of 10.
  const isEveryPage = count >= range.count;
  // Derived instead of stored, so the wish survives: widening the range to every page clears the
  // tick, and narrowing it again brings it back.
  const removes = wantsRemoval && !isEveryPage;
  const extract = () =>
    void extractPages(range.pages, withMarkups, removes).then((isDone) => isDone && closePageDialog());
  return (
    <DialogShell
      title="Extract pages"
      onClose={closePageDialog}
      footer={
        <DialogButtons onCancel={closePageDialog} busy={isBusy} disabled={count === 0} onClick={extract}>
          Save {count > 0 && countText(count, "page")}
        </DialogButtons>
      }
    >
      <PageRangeField label="Pages" range={range} />
      <CheckRow label="Include markups" value={withMarkups} onChange={setWithMarkups} />
      <CheckRow
        label="Delete them from this drawing"
        value={removes}
        disabled={isEveryPage}
        onChange={setWantsRemoval}
      />
    </DialogShell>
  );
}
