import { endBox } from "@app/commands/pages/cropLabelsSelection";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useChosenPages, usePagePanelStore } from "@app/state/panel-stores/hooks";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { attempt } from "../attempt";
import { type PageCommand, type PageCommandId, pageCommand } from "../commands/pageCommands";

const BUTTONS: readonly PageCommandId[] = [
  ...(["insert", "insertFile", "insertFromClipboard", "insertWebPage", "replace", "extract"] as const),
  ...(["rotateCcw", "rotateCw", "crop", "batchLink", "labels", "delete"] as const),
];
/** They stand in the menu of the thumbnails. */
const FURTHER: readonly PageCommandId[] = ["toStart", "toEnd", "longPage", "actions"];

/** A page command for the selected pages, or for the current one. */
export interface OfferedPageCommand extends NonNullable<PageCommand["insert"]> {
  readonly id: PageCommandId;
  readonly run: () => unknown;
  readonly pressed?: boolean;
  readonly disabled?: boolean;
}

interface PageCommands {
  /** Those with a button. */
  readonly commands: readonly OfferedPageCommand[];
  readonly further: readonly OfferedPageCommand[];
  /** While none of it may be done. */
  readonly off: boolean;
}

export function usePageCommands(): PageCommands {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const page = useAppStore((state) => state.page);
  const selected = useChosenPages();
  const off = usePagePanelStore(
    ({ busy, factsError, pagesLocked }) => busy !== null || factsError !== null || pagesLocked !== null,
  );
  const isCropping = usePagePanelStore(({ box }) => box?.purpose === "crop");

  const pages = selected.length > 0 ? selected : [page];
  const offer = (id: PageCommandId): OfferedPageCommand => {
    const { insert, isIdle, run } = pageCommand(id);
    const row = { ...insert!, id, disabled: isIdle?.(pages, pageCount), run: () => run(pages) };
    if (id !== "crop") return row;
    return { ...row, pressed: isCropping, run: isCropping ? endBox : row.run };
  };
  return { commands: BUTTONS.map(offer), further: FURTHER.map(offer), off: off || !isReady };
}

/** The page commands as buttons, for the row of the Insert tab. */
export function PageCommandsGroup() {
  const { commands, off } = usePageCommands();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out in a bar
    <div role="group" aria-label="Pages" className="group">
      {commands.map(({ id, icon, label, help, run, pressed, disabled }) => (
        <span key={id} data-help={id === "crop" ? "crop" : undefined}>
          <BarButton
            icon={icon}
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
