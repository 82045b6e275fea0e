import { extractPages } from "@app/commands/pages/insert-replace-extract";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import {
  closePageDialog,
  countText,
  DialogButtons,
  DialogShell,
  PageRangeField,
  usePageRangeText,
} from "@app/widgets/dialog-shell";
import { CheckRow } from "@app/widgets/field";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useState } from "react";

export function ExtractPagesDialog({ pages }: { readonly pages: readonly PageNumber[] }) {
  const range = usePageRangeText(pages);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [withMarkups, setWithMarkups] = useState(true);
  const [wantsRemoval, setWantsRemoval] = useState(false);
  const count = range.pages.length;
  const isEveryPage = count >= range.count;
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
