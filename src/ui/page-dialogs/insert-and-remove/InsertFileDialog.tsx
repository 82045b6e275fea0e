/*
 * Lets the person pick pages of another file and a place in the current drawing, then inserts them
 * there. The picked file and pages sit in one state object that SourcePicker replaces, while the
 * range text and the side come from InsertPlace. The insert button needs a source, at least one
 * picked page and a readable place.
 */
import { insertFromFile } from "@app/commands/pages/insert-replace-extract/inserting";
import { countText } from "@app/model/wording";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { useState } from "react";
import { InsertPlace } from "./InsertPlace";
import { allPagesOf, type PickedPages, SourcePicker } from "./SourcePicker";

interface InsertFileDialogProps {
  readonly pages: readonly PageNumber[];
  readonly where: "before" | "after";
  readonly file?: InsertSource;
}

export function InsertFileDialog({ pages, where: firstWhere, file }: InsertFileDialogProps) {
  const range = usePageRangeText(pages);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [where, setWhere] = useState(firstWhere);
  // The initialiser runs on the first render only, so a later change of the file prop does not
  // reset the choice. A file handed in starts with all its pages picked.
  const [chosen, setChosen] = useState<PickedPages>(() => ({
    source: file ?? null,
    pages: file ? allPagesOf(file) : [],
  }));
  const { source } = chosen;
  // Undefined when the range holds no page, which disables the button.
  const [place] = range.pages;
  const insert = () => {
    if (!source || place === undefined) return;
    // The position is a page number counted from 1: for page 5, "before" gives 5 and "after" gives
    // 6.
    const at = where === "before" ? place : place + 1;
    // The dialog stays open with its choices when the insertion reports that it wasn't done.
    void insertFromFile(source, chosen.pages, at).then((isDone) => isDone && closePageDialog());
  };
  return (
    <DialogShell
      wide
      title="Insert pages from a file"
      onClose={closePageDialog}
      footer={
        <DialogButtons
          onCancel={closePageDialog}
          busy={isBusy}
          disabled={!source || chosen.pages.length === 0 || place === undefined}
          onClick={insert}
        >
          Insert {chosen.pages.length > 0 && countText(chosen.pages.length, "page")}
        </DialogButtons>
      }
    >
      <SourcePicker chosen={chosen} onChange={setChosen} />
      <InsertPlace
        where={where}
        onChange={setWhere}
        labels={{ before: "Before page", after: "After page" }}
        range={range}
      />
    </DialogShell>
  );
}
