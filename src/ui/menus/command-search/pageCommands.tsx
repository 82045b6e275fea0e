/*
 * Builds the page commands from the state of the document and the page panel, and shows the first
 * list of them as buttons. Each render binds the commands to the pages chosen at that time, so
 * `run` needs no arguments. Some commands act at once, while others only put a description of a
 * dialog into `pagePanelStore`. The buttons run their command through `attempt`, which reports an
 * immediate failure under the label.
 */
import { openBatchLink } from "@app/commands/drawing-set/link-review/batchLinkDialog";
import { endBox, startBox } from "@app/commands/pages/cropLabelsSelection";
import { insertFromClipboard } from "@app/commands/pages/insert-replace-extract/inserting";
import { arePagesFirst, arePagesLast, movePages, rotatePages } from "@app/commands/pages/pageOrder";
import type { DialogIconName } from "@app/model/tool-registry/icons";
import { dialogIcons } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useChosenPages, usePagePanelStore } from "@app/state/panel-stores/hooks";
import { type PageDialogState, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { openWebPageDialog } from "../../export/light-copy-and-web-page/openWebPageDialog";
import { openPageActionsDialog } from "../../page-dialogs/page-actions/pageActionsState";
import { attempt } from "../attempt";

export interface PageCommand {
  readonly icon: DialogIconName;
  /**
   * Also the React key of the button, so it must be unique within the row.
   */
  readonly label: string;
  /** Another tooltip, where it says more than the label. */
  readonly help?: string;
  readonly run: () => unknown;
  /**
   * Set for cropping alone, the one command here that is switched on and off.
   */
  readonly pressed?: boolean;
  /**
   * For this command alone; `off` applies to all of them on top of it.
   */
  readonly disabled?: boolean;
}

interface PageCommands {
  /** Those with a button. */
  readonly commands: readonly PageCommand[];
  /** The others, which stand in the menu of the thumbnails. */
  readonly further: readonly PageCommand[];
  /**
   * The commands don't check this themselves, so whoever shows them has to disable them.
   */
  readonly off: boolean;
}

/** What can be done to the selected pages, or to the current one. `off` while none of it may be done. */
export function usePageCommands(): PageCommands {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  // Deleting is disabled once the chosen pages are as many as this: with 3 of 3 chosen it is, with
  // 2 of 3 it isn't.
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const page = useAppStore((state) => state.page);
  const selected = useChosenPages();
  // One of the three is enough to block the commands; all must be null for them to work.
  const off = usePagePanelStore(
    ({ busy, factsError, pagesLocked }) => busy !== null || factsError !== null || pagesLocked !== null,
  );
  const isCropping = usePagePanelStore(({ box }) => box?.purpose === "crop");

  // Never empty, which `Math.max` and `pages[0]!` below rely on: without a selection it holds the
  // current page.
  const pages = selected.length > 0 ? selected : [page];
  // New pages go behind the last chosen one. With pages 2 and 5 chosen this is 5, and a picture
  // from the clipboard is inserted at 6.
  const last = Math.max(...pages);
  // Returns a handler, so that the store changes on the click and not during the render.
  const open = (dialog: PageDialogState) => () => pagePanelStore.set({ dialog });
  const commands: readonly PageCommand[] = [
    { icon: "insert", label: "Insert blank page", run: open({ kind: "insert", pages: [last], where: "after" }) },
    {
      icon: "insertFile",
      label: "Insert pages from file",
      run: open({ kind: "insertFile", pages: [last], where: "after" }),
    },
    { icon: "paste", label: "Insert picture from clipboard", run: () => insertFromClipboard(last + 1) },
    { icon: "web", label: "Insert web page", run: () => openWebPageDialog("insert", last) },
    { icon: "replace", label: "Replace pages", run: open({ kind: "replace", pages }) },
    { icon: "extract", label: "Extract pages", run: open({ kind: "extract", pages }) },
    { icon: "rotateCcw", label: "Rotate page counter-clockwise", run: () => rotatePages(pages, -90) },
    { icon: "rotateCw", label: "Rotate page clockwise", run: () => rotatePages(pages, 90) },
    {
      icon: "crop",
      label: "Crop pages",
      pressed: isCropping,
      // A second press ends the cropping. A box with another purpose doesn't count as cropping, so
      // a press then starts it.
      run: () => (isCropping ? endBox() : startBox("crop", pages)),
    },
    {
      icon: "linkSheets",
      label: "Batch Link",
      help: "Batch Link: link sheet numbers to their sheets",
      run: openBatchLink,
    },
    { icon: "labels", label: "Page labels", run: open({ kind: "labels", pages }) },
    { icon: "trash", label: "Delete pages", disabled: pages.length >= pageCount, run: open({ kind: "delete", pages }) },
  ];
  const further: readonly PageCommand[] = [
    {
      ...{ icon: "toStart", label: "Move pages to start", disabled: arePagesFirst(pages) },
      run: () => movePages(pages, 1),
    },
    {
      ...{ icon: "toEnd", label: "Move pages to end", disabled: arePagesLast(pages, pageCount) },
      // The place behind the last page: 13 in a drawing of 12 pages, as moving to the start uses
      // 1.
      run: () => movePages(pages, pageCount + 1),
    },
    { icon: "replace", label: "One long page", run: open({ kind: "longPage", pages }) },
    { icon: "more", label: "Page actions", disabled: pages.length > 1, run: () => openPageActionsDialog(pages[0]!) },
  ];
  return { commands, further, off: off || !isReady };
}

/** The page commands as buttons, for the row of the Insert tab. */
export function PageCommandsGroup() {
  // `further` isn't used here, as those commands have no button in this row.
  const { commands, off } = usePageCommands();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out in a bar
    <div role="group" aria-label="Pages" className="group">
      {commands.map(({ icon, label, help, run, pressed, disabled }) => (
        <span key={label} data-help={icon === "crop" ? "crop" : undefined}>
          <BarButton
            icon={dialogIcons[icon]}
            label={label}
            help={help}
            pressed={pressed}
            disabled={off || disabled}
            onClick={() => attempt(label, run)}
          />
        </span>
      ))}
    </div>
  );
}
