import { startBox } from "@app/commands/pages/cropLabelsSelection";
import { insertFromClipboard } from "@app/commands/pages/insert-replace-extract/inserting";
import { arePagesFirst, arePagesLast, movePages, rotatePages } from "@app/commands/pages/pageOrder";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { openWebPageDialog } from "@app/ui/export/light-copy-and-web-page/openWebPageDialog";
import { tidySeparators } from "@app/ui/menus/tidySeparators";
import { openPageActionsDialog } from "@app/ui/page-dialogs/page-actions/pageActionsState";
import { Menu, type MenuItem, type MenuRow } from "@app/widgets/menu/Menu";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { openInsertDialog, openPageDialog } from "./thumbnailActions";

interface PageMenuProps {
  readonly at: { readonly x: number; readonly y: number };
  /** In ascending order. */
  readonly targets: readonly PageNumber[];
  readonly onSelectRange: () => void;
  readonly onClose: () => void;
}

interface PageMenuItem extends MenuItem {
  readonly run: () => unknown;
}

/** All that can be done to the selected pages. */
export function PageMenu({ at, targets, onSelectRange, onClose }: PageMenuProps) {
  const count = useAppStore(({ doc }) => doc.pages.length);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const groups = pageMenuGroups(targets, count, onSelectRange);
  const title = targets.length === 1 ? `Page ${targets[0]}` : countText(targets.length, "page");
  const rows = tidySeparators(
    groups.flatMap((group): MenuRow[] => [
      "separator",
      ...group.map(({ run: _run, ...row }) => ({ ...row, disabled: isBusy || row.disabled })),
    ]),
  );
  return (
    <Menu
      label={`Actions for ${title}`}
      rows={[{ heading: title }, ...rows]}
      anchor={at}
      onClose={onClose}
      onPick={(id) =>
        groups
          .flat()
          .find((item) => item.id === id)
          ?.run()
      }
    />
  );
}

function pageMenuGroups(
  targets: readonly PageNumber[],
  count: number,
  onSelectRange: () => void,
): readonly (readonly PageMenuItem[])[] {
  const [first, last] = [targets[0]!, targets.at(-1)!];
  const open = (kind: Parameters<typeof openPageDialog>[0]) => () => openPageDialog(kind, targets);
  const insert = (kind: "insert" | "insertFile") => () => openInsertDialog(kind, last, "after");
  const removed = targets.length === 1 ? `page ${first}` : countText(targets.length, "page");
  return [
    [
      { id: "page:rotateCw", label: "Rotate clockwise", icon: "rotatePageCw", run: () => rotatePages(targets, 90) },
      {
        id: "page:rotateCcw",
        label: "Rotate counter-clockwise",
        icon: "rotatePageCcw",
        run: () => rotatePages(targets, -90),
      },
    ],
    [
      { id: "page:insert", label: "Insert blank page", icon: "insert", run: insert("insert") },
      { id: "page:insertFile", label: "Insert from file", icon: "insertFile", run: insert("insertFile") },
      {
        ...{ id: "page:insertFromClipboard", label: "Insert from clipboard", icon: "paste" },
        run: () => insertFromClipboard(last + 1),
      },
      {
        ...{ id: "page:insertWebPage", label: "Insert web page", icon: "web" },
        run: () => openWebPageDialog("insert", last),
      },
      { id: "page:replace", label: "Replace", icon: "replaceText", run: open("replace") },
      { id: "page:extract", label: "Extract", icon: "extract", run: open("extract") },
      { id: "longPage", label: "One long page", run: open("longPage") },
    ],
    [
      {
        ...{ id: "page:toStart", label: "Move to start", icon: "toStart", disabled: arePagesFirst(targets) },
        run: () => movePages(targets, 1),
      },
      {
        ...{ id: "page:toEnd", label: "Move to end", icon: "toEnd", disabled: arePagesLast(targets, count) },
        run: () => movePages(targets, count + 1),
      },
    ],
    [
      { id: "page:crop", label: "Crop", icon: "crop", run: () => startBox("crop", targets) },
      { id: "page:labels", label: "Page labels", icon: "labels", run: open("labels") },
      {
        ...{ id: "page:actions", label: "Page actions", disabled: targets.length > 1 },
        run: () => openPageActionsDialog(first),
      },
      { id: "page:selectByNumber", label: "Select pages by number", icon: "hash", run: onSelectRange },
    ],
    [
      {
        ...{ id: "page:delete", label: `Delete ${removed}`, icon: "trash", danger: true },
        disabled: targets.length >= count,
        run: open("delete"),
      },
    ],
  ] satisfies PageMenuItem[][];
}
