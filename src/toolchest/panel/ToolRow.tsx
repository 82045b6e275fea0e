/*
 * Shows one saved tool as a row whose button takes the tool, with its picture, its next number and
 * a mark for a link. The row compares the tool with the active one and the one being placed to
 * tell whether it is off, in use once or in use until clicked again. Its menu, opened by mouse or
 * key, acts at once or sets a task, and the task opens the rename field, the list of sets or a
 * popup at the row.
 */
import { savedToolMode, type ToolSet } from "@app/adapter/tools/toolSets";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import { peekNumberText } from "@app/model/count-numbering/numbering";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { toolLinkLabel } from "@app/model/saved-tools/toolLinks";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { useStore } from "@app/state/useStore";
import { NameField } from "@app/widgets/field/NameField";
import { Icon } from "@app/widgets/Icon";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import type { PopupAnchor } from "@app/widgets/popup/Popup";
import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { chestStore } from "../model/toolChest";
import { countedDrawing } from "../using-tools/counters";
import { standingNumbers } from "../using-tools/standingNumbers";
import { clickSavedTool, toolUse } from "../using-tools/takingTools";
import { deleteTool, followToolLink, moveToolsToSet, renameTool, toggleToolMode } from "../using-tools/toolEdits";
import { draggedKind, dragLeave, dragOver, dropOnTool, endDrag, isUpperHalf, startDrag } from "./dragging";
import { NumberingPopup } from "./NumberingPopup";
import { holdRow } from "./steadyRow";
import { ToolIcon } from "./ToolIcon";
import { ToolLinkPopup } from "./ToolLinkPopup";

interface ToolRowProps {
  readonly tool: SavedTool;
  readonly setName: string;
  readonly sets: readonly ToolSet[];
  /**
   * True for the row the list has picked as its tab stop; `onFocus` tells the list to move the tab
   * stop here.
   */
  readonly isTabStop: boolean;
  readonly onFocus: () => void;
}

type Task = "rename" | "link" | "numbering" | "move" | null;

/** A saved tool. Clicked once it places one markup, or draws; clicked again it goes on placing. */
export function ToolRow({ tool, setName, sets, isTabStop, onFocus }: ToolRowProps) {
  const { id, name, link } = tool;
  // The button serves as the anchor for the popups, the list of sets and a menu opened by key. It
  // is absent while the row is being renamed.
  const row = useRef<HTMLButtonElement>(null);
  const [menu, setMenu] = useState<PopupAnchor | null>(null);
  const [task, setTask] = useState<Task>(null);
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const active = useAppStore((state) => state.activeSavedTool);
  const placing = useStore(chestStore, (state) => state.placing);
  const use = toolUse(id, active, placing);
  const mode = savedToolMode(tool);
  const endTask = () => setTask(null);

  // Relies on `toolsById` knowing the kind of every saved tool; an unknown kind would throw here.
  const kind = toolsById.get(tool.tool)!.label;
  // The hint to click again is given only in drawing mode. There is no entry for "reuse", because
  // the help text deals with that case before looking here.
  const more = { off: "", single: mode === "drawing" ? ". Click again to keep placing" : "" };
  const help = [
    `${name}: ${kind}, ${mode} mode`,
    use === "reuse" ? ". Placing until clicked again" : more[use],
    link ? `. Link: ${link.kind === "url" ? link.url : `page ${link.page}`}` : "",
  ].join("");

  // Any other key returns before it is stopped, so arrow keys still reach the list and undo keys
  // the panel.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "F2") setTask("rename");
    else if (event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) setMenu(row);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  // "follow" can count on `link`, as its row is in the menu only when the tool has one. Ids
  // without a branch of their own become the task.
  const pick = (picked: string) => {
    if (picked === "mode") toggleToolMode(id);
    else if (picked === "follow") followToolLink(link!);
    else if (picked === "delete") deleteTool(tool);
    else setTask(picked as Task);
  };

  // A row being renamed can't be dragged, so the mouse can select text in its field. Only dragged
  // tools are handled here, before this row on its upper half and after it on the lower; a dragged
  // set passes on to the section around the row.
  return (
    <li
      draggable={task !== "rename"}
      onDragStart={(event) => startDrag(event, { kind: "tool", id })}
      onDragEnd={endDrag}
      onDragOver={(event) => draggedKind() === "tool" && dragOver(event, isUpperHalf(event) ? "before" : "after")}
      onDragLeave={dragLeave}
      onDrop={(event) => draggedKind() === "tool" && dropOnTool(event, id, setName)}
    >
      {task === "rename" ? (
        <NameField
          small
          label="Tool name"
          name={name}
          onClose={(typed) => {
            // Null means there is no new name to store. The field closes either way.
            if (typed !== null) renameTool(id, typed);
            endTask();
          }}
        />
      ) : (
        <button
          ref={row}
          type="button"
          className="saved-tool"
          aria-pressed={use !== "off"}
          aria-disabled={!isReady}
          title={help}
          tabIndex={isTabStop ? 0 : -1}
          onFocus={onFocus}
          onKeyDown={onKeyDown}
          onContextMenu={(event) => {
            // Keeps the browser's own menu from opening, and the event from handlers further out.
            event.preventDefault();
            event.stopPropagation();
            setMenu({ x: event.clientX, y: event.clientY });
          }}
          onClick={({ currentTarget, nativeEvent }) => {
            // `aria-disabled` only announces the state and doesn't block clicks. The button can
            // thus still be focused and open its menu without a ready document, but taking the
            // tool must be refused here.
            if (!isReady) return;
            // Called before the tool is taken, while the row still stands where it was clicked.
            holdRow(currentTarget, nativeEvent);
            clickSavedTool(tool);
          }}
        >
          <Icon name={mode === "drawing" ? "copy" : "palette"} size={12} />
          <ToolIcon tool={tool} />
          <NextNumber tool={tool} />
          <span className="cut fill">{name}</span>
          {link && <Icon name="link" size={12} />}
          {use === "reuse" && <Icon name="repeat" size={14} />}
        </button>
      )}
      {menu && (
        <Menu
          label={`Options for ${name}`}
          rows={menuRows(tool, sets.length > 1)}
          anchor={menu}
          onClose={() => setMenu(null)}
          onPick={pick}
        />
      )}
      {task === "move" && (
        <Menu
          label={`Move ${name} to`}
          rows={sets.map((set) => ({ id: set.name, label: set.name, radio: true, checked: set.name === setName }))}
          anchor={row}
          onClose={endTask}
          onPick={(set) => set !== setName && moveToolsToSet([id], set)}
        />
      )}
      {task === "link" && <ToolLinkPopup tool={tool} anchor={row} onClose={endTask} />}
      {task === "numbering" && <NumberingPopup tool={tool} anchor={row} onClose={endTask} />}
    </li>
  );
}

/**
 * Builds the menu from what the tool has: "Move to" needs a second set, and the row that follows a
 * link needs a link.
 */
function menuRows(tool: SavedTool, canMove: boolean): readonly MenuRow[] {
  const hasShape = Boolean(tool.shape);
  // Names the mode a pick would switch to, not the present one. Without a shape it reads "Drawing
  // mode" and is disabled, with a help text that says how to get it.
  const otherMode = hasShape && savedToolMode(tool) === "drawing" ? "Properties mode" : "Drawing mode";
  const help = hasShape ? undefined : "Save a markup to get drawing mode";
  return [
    { id: "rename", label: "Rename", icon: "rename", hint: "F2" },
    ...(canMove ? [{ id: "move", label: "Move to", icon: "forward" } as const] : []),
    { id: "mode", label: otherMode, disabled: !hasShape, help },
    { id: "numbering", label: "Numbering", icon: "hash" },
    ...(tool.link ? [{ id: "follow", label: toolLinkLabel(tool.link), icon: "open" } as const] : []),
    { id: "link", label: "Link", icon: "link" },
    "separator",
    { id: "delete", label: "Delete", icon: "trash", danger: true },
  ];
}

/** What the next markup of a numbering tool gets. */
function NextNumber({ tool: { sequence, counter } }: { readonly tool: SavedTool }) {
  // The value isn't used. The call makes the number render again when another document comes up,
  // since the drawing on the next line is fetched by plain calls and not by a hook.
  useAppStore((state) => state.doc.name);
  const doc = countedDrawing(frontDrawing());
  // One less than the page in the store, so page 3 is passed on as 2.
  const page = useAppStore((state) => state.page - 1);
  const markups = useAppStore((state) => state.markups);
  // False as well for a tool without any sequence, which then skips gathering the standing
  // numbers.
  const isNumbering = sequence?.enabled === true;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the numbers stand on them
  const standsThere = useMemo(() => (isNumbering ? standingNumbers() : undefined), [markups, isNumbering]);
  // Comes after all hooks, since their number must stay the same when numbering is switched on or
  // off.
  if (!isNumbering) return null;
  // An empty text is shown as "#", so the row still tells that the tool numbers.
  return <span className="count">{peekNumberText(sequence, counter, doc, page, standsThere) || "#"}</span>;
}
