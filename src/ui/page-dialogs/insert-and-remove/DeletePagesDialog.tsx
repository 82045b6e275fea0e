/*
 * Asks before pages are deleted and tells what goes with them. The pages are fixed by the caller;
 * the dialog counts the markups on them and words the undo promise by how the drawing is held and
 * whether it is in a live session. If the choice covers the whole drawing, it shows a refusal in
 * place of the question.
 */
import { deletePages } from "@app/commands/pages/pageOrder";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { pageLabelsOrNumbers } from "@app/state/panel-stores/pagePanelStore";
import { Button } from "@app/widgets/button/Button";
import { closePageDialog } from "@app/widgets/dialog-shell/closePageDialog";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";

/** Asks before pages go, with all that lies on them. */
export function DeletePagesDialog({ pages }: { readonly pages: readonly PageNumber[] }) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const markups = useAppStore((state) => state.markups);
  const facts = usePagePanelStore((state) => state.facts);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  // The hooks stand above this return, since React needs them in the same order on each render.
  if (pages.length >= count) {
    return (
      <DialogShell
        title="Every page is chosen"
        onClose={closePageDialog}
        footer={
          <>
            <span className="fill" />
            <Button kind="primary" onClick={closePageDialog}>
              OK
            </Button>
          </>
        }
      >
        <p>A drawing needs at least one page. Leave one page unselected.</p>
      </DialogShell>
    );
  }
  // The formatter takes indexes from 0, while the labels give the names that the person sees.
  const text = formatPageRange(
    pages.map((page) => page - 1),
    pageLabelsOrNumbers(facts, count),
  );
  // A set makes the lookup for each markup cheap, which matters on drawings with many of them.
  const chosen = new Set(pages);
  const lost = markups.filter(({ page }) => chosen.has(page)).length;
  // The steps of a drawing that isn't held whole stand for parts of its file, which a save changes.
  const drawing = frontDrawing();
  // Only bytes that are null give the "until you save" wording. With no drawing in front the value
  // is undefined, which counts as lasting.
  const isLastingUndo = drawing?.bytes !== null;
  // The hook may not be installed, and the loose comparison treats that like an answer of null.
  const isInSession = drawing !== null && liveSessionHooks.savingOf?.(drawing) != null;
  const remove = () => void deletePages(pages).then((isDone) => isDone && closePageDialog());
  return (
    <DialogShell
      title={pages.length === 1 ? `Delete page ${text}?` : `Delete ${pages.length} pages?`}
      onClose={closePageDialog}
      footer={
        <>
          <span className="fill" />
          <Button onClick={closePageDialog}>Cancel</Button>
          <Button kind="danger" busy={isBusy} onClick={remove}>
            Delete
          </Button>
        </>
      }
    >
      <p>
        {pages.length === 1 ? "Page" : "Pages"} {text}
        {lost > 0 && ` and ${countText(lost, "markup")} on ${pages.length === 1 ? "it" : "them"}`} will be removed. Undo
        brings {pages.length === 1 && lost === 0 ? "it" : "them"} back{isLastingUndo ? "" : " until you save"}.
        {isInSession && " Only you will miss them: the others in the live session keep their pages."}
      </p>
    </DialogShell>
  );
}
