/*
 * Builds the menu for a set of pages from a fixed order of command ids. What a command is called
 * and does comes from pageCommand, so the list here settles order and grouping only. The one entry
 * that is no command, "selectByNumber", goes back to the caller through onSelectRange.
 */
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { isPageCommandId, type PageCommandId, pageCommand } from "@app/ui/menus/commands/pageCommands";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import type { PageNumber } from "@quorvel/core/pageCounting";

interface PageMenuProps {
  readonly at: { readonly x: number; readonly y: number };
  /** In ascending order. */
  readonly targets: readonly PageNumber[];
  readonly onSelectRange: () => void;
  readonly onClose: () => void;
}

/**
 * A command id added here needs `thumbnails`, unless it is "delete": rowOf reads the label without
 * a check and would throw while the menu is drawn.
 */
const ROWS: readonly (PageCommandId | "separator" | "selectByNumber")[] = [
  ...(["rotateCw", "rotateCcw"] as const),
  "separator",
  ...(["insert", "insertFile", "insertFromClipboard", "insertWebPage", "replace", "extract", "longPage"] as const),
  "separator",
  ...(["toStart", "toEnd"] as const),
  "separator",
  ...(["crop", "labels", "actions", "selectByNumber"] as const),
  "separator",
  "delete",
];

/** All that can be done to the selected pages. */
export function PageMenu({ at, targets, onSelectRange, onClose }: PageMenuProps) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const title = targets.length === 1 ? `Page ${targets[0]}` : countText(targets.length, "page");
  const rowOf = (id: (typeof ROWS)[number]): MenuRow => {
    if (id === "separator") return id;
    // Handled before pageCommand is asked, which takes command ids only.
    if (id === "selectByNumber") return { id, label: "Select pages by number", icon: "hash", disabled: isBusy };
    const { thumbnails, danger, isIdle } = pageCommand(id);
    const label = id === "delete" ? `Delete ${targets.length === 1 ? `page ${targets[0]}` : title}` : thumbnails!.label;
    // `label`, `danger` and `disabled` come after the spread, so they win over fields of the same
    // name in `thumbnails`.
    return { id, ...thumbnails!, label, danger, disabled: isBusy || isIdle?.(targets, count) };
  };
  return (
    <Menu
      label={`Actions for ${title}`}
      rows={[{ heading: title }, ...ROWS.map(rowOf)]}
      anchor={at}
      onClose={onClose}
      onPick={(id) => (isPageCommandId(id) ? pageCommand(id).run(targets) : onSelectRange())}
    />
  );
}
