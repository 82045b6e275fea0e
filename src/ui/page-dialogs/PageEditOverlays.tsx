/*
 * Mounts what can lie over the pages and decides which dialogs are open. Three stores are asked
 * separately: the pages panel for its dialog, the link review for its own, and the viewer for the
 * article list, so these do not exclude each other. The host for page actions is always mounted,
 * because its effect has to run even while no dialog shows. Closing goes through those stores, not
 * through state held here.
 */
import { batchLinkStore } from "@app/commands/drawing-set/link-review/batchLinkDialog";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import type { PageDialogState } from "@app/state/panel-stores/pagePanelStore";
import { useStore } from "@app/state/useStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { ContentOverlays } from "@app/ui/page-content/redaction-panel/ContentOverlays";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { EachGuarded } from "@app/widgets/late-views/Guarded";
import { safeUri } from "@quorvel/editing/pages/navigation/pageActionRules";
import { useEffect } from "react";
import { ArticleBuilder } from "./articles/ArticleBuilder";
import { ArticleList } from "./articles/ArticleList";
import { BatchLinkDialog } from "./batch-link/BatchLinkDialog";
import { BoxOverlay } from "./crop-and-long-page/BoxOverlay";
import { LongPageDialog } from "./crop-and-long-page/LongPageDialog";
import { DeletePagesDialog } from "./insert-and-remove/DeletePagesDialog";
import { ExtractPagesDialog } from "./insert-and-remove/ExtractPagesDialog";
import { InsertBlankDialog } from "./insert-and-remove/InsertBlankDialog";
import { InsertFileDialog } from "./insert-and-remove/InsertFileDialog";
import { ReplacePagesDialog } from "./insert-and-remove/ReplacePagesDialog";
import { PrintDialog } from "./PrintDialog";
import { PageActionsDialog } from "./page-actions/PageActionsDialog";
import { closeOpenLink, pageActionsState } from "./page-actions/pageActionsState";
import { watchPageActions } from "./page-actions/watchPages";
import { PageLabelsDialog } from "./page-labels/PageLabelsDialog";
import { Paperclips } from "./paperclips/Paperclips";

/** The dialogs about pages and articles, and boxes drawn on pages. The pages panel's store says which is open, and for which pages. */
export function PageEditOverlays() {
  // The dialog's kind serves as its key below, so going from one kind to another starts with fresh
  // state, while new pages for the same kind reach the dialog that is already open.
  const dialog = usePagePanelStore((state) => state.dialog);
  const linksSheets = useStore(batchLinkStore, ({ isOpen }) => isOpen);
  const showsArticles = useViewerStore((state) => state.dialog === "articles");
  return (
    <EachGuarded>
      <Paperclips />
      <BoxOverlay />
      <PageActionsHost />
      <ArticleBuilder />
      <ContentOverlays />
      {linksSheets && <BatchLinkDialog />}
      {showsArticles && <ArticleList />}
      {dialog && <PageDialog key={dialog.kind} {...dialog} />}
    </EachGuarded>
  );
}

/**
 * Hands each dialog just the parts of the state that it uses. Insertions go after the pages when
 * no place is given.
 */
function PageDialog({ kind, pages, where = "after", file, box }: PageDialogState) {
  switch (kind) {
    case "insert":
      return <InsertBlankDialog pages={pages} where={where} />;
    case "insertFile":
      return <InsertFileDialog pages={pages} where={where} file={file} />;
    case "replace":
      return <ReplacePagesDialog pages={pages} file={file} />;
    case "extract":
      return <ExtractPagesDialog pages={pages} />;
    case "delete":
      return <DeletePagesDialog pages={pages} />;
    // With a box the dialog gets another key than without one, so a change between the two mounts
    // it anew instead of keeping half-filled fields.
    case "labels":
      return <PageLabelsDialog key={box ? "read" : "numbered"} pages={pages} box={box} />;
    case "print":
      return <PrintDialog />;
    case "longPage":
      return <LongPageDialog pages={pages} />;
  }
}

/** Runs the actions of pages while it is there, and shows the dialogs about them. */
function PageActionsHost() {
  // Runs once on mount; a function that it returns is called by React on unmount and ends the
  // watching.
  useEffect(watchPageActions, []);
  const dialogPage = useStore(pageActionsState, (state) => state.dialogPage);
  const link = useStore(pageActionsState, (state) => state.link);
  return (
    <>
      {dialogPage !== null && <PageActionsDialog key={dialogPage} page={dialogPage} />}
      {link !== null && <OpenLinkDialog link={link} />}
    </>
  );
}

/** No page opens an address by itself. */
function OpenLinkDialog({ link }: { readonly link: string }) {
  // Closes the question first, then opens the address only if the check accepts it; a refused
  // address just closes the dialog. The new tab gets no handle on this window and no referrer.
  const open = () => {
    closeOpenLink();
    if (safeUri(link) !== null) window.open(link, "_blank", "noopener,noreferrer");
  };
  return (
    <DialogShell
      title="Open link"
      onClose={closeOpenLink}
      footer={
        <DialogButtons onCancel={closeOpenLink} icon="web" onClick={open}>
          Open
        </DialogButtons>
      }
    >
      <p className="quiet">This page asks to open:</p>
      <code className="link-address">{link}</code>
    </DialogShell>
  );
}
