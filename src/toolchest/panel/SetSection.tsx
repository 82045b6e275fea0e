/*
 * Shows one tool set: a head that folds the set, can be dragged and opens a menu, and below it the
 * tools unless the set is folded. A pick in the menu either acts at once or becomes the task, and
 * the task decides whether the name form, the scale popup or the delete question appears. Edits
 * address the set by its name. The list of tools keeps a single row in the tab order and moves the
 * focus between rows by arrow keys.
 */
import type { ToolSet } from "@app/adapter/tools/toolSets";
import { exportSavedTools } from "@app/commands/tool-choice/savedTools";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { moveFocus } from "@app/widgets/arrowKeys";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Question } from "@app/widgets/dialog-shell/Question";
import { Icon } from "@app/widgets/Icon";
import { Menu, type MenuRow } from "@app/widgets/menu/Menu";
import type { PopupAnchor } from "@app/widgets/popup/Popup";
import { useRef, useState } from "react";
import { exportSetAsBtx } from "../exchange/exporting";
import { deleteSet, foldSet, renameSet, shiftSet, showToolSet } from "../model/setEdits";
import { saveMarkupsAsTools } from "../using-tools/savingMarkups";
import { DrawingScalePopup } from "./DrawingScalePopup";
import { draggedKind, dragLeave, dragOver, dropOnSet, endDrag, startDrag } from "./dragging";
import { NameForm } from "./NameForm";
import { ToolRow } from "./ToolRow";

interface SetSectionProps {
  readonly set: ToolSet;
  readonly tools: readonly SavedTool[];
  /** All sets, hidden ones too. */
  readonly sets: readonly ToolSet[];
  /** Among the sets that are shown, like `isLast`. */
  readonly isFirst: boolean;
  readonly isLast: boolean;
}

/** What stands at the set beside its head. */
type Task = "rename" | "scale" | "delete" | null;

/** A tool set with its tools. */
export function SetSection({ set, tools, sets, isFirst, isLast }: SetSectionProps) {
  const { name, collapsed } = set;
  // Anchor for the scale popup and for the menu opened by the button. The element is gone while
  // renaming, because the name form takes its place.
  const head = useRef<HTMLDivElement>(null);
  // Holds a point after a right click and the ref of the head after a click on the button. Only
  // the ref has `current`, which is how the menu's placing is chosen below.
  const [menu, setMenu] = useState<PopupAnchor | null>(null);
  // One value for all three, so no two of them can be open together.
  const [task, setTask] = useState<Task>(null);
  const canAdd = useAppStore(({ doc, selection }) => doc.phase === "ready" && selection.length > 0);
  const endTask = () => setTask(null);

  // Positions count shown sets only. First and last at once means that no other set is on view,
  // and then this one can't be hidden.
  const isOnlyShown = isFirst && isLast;
  const none = tools.length === 0;
  // The first of three shown sets gets "Move down" but no "Move up". Delete is disabled only for
  // an empty set that is the sole one, with hidden sets counted too.
  const rows: MenuRow[] = [
    { id: "rename", label: "Rename", icon: "rename" },
    ...(isFirst ? [] : [{ id: "up", label: "Move up", icon: "up" } as const]),
    ...(isLast ? [] : [{ id: "down", label: "Move down", icon: "down" } as const]),
    { id: "scale", label: "Drawing scale", icon: "length" },
    "separator",
    { id: "export", label: "Export", icon: "download", disabled: none },
    { id: "exportBtx", label: "Export as .btx", disabled: none },
    "separator",
    { id: "hide", label: "Hide", icon: "eyeOff", disabled: isOnlyShown },
    { id: "delete", label: "Delete", icon: "trash", danger: true, disabled: sets.length === 1 && none },
  ];
  // An empty set is deleted without a question. One with tools falls through to the last branch,
  // where "delete" becomes the task that asks first. The cast there holds only while each id that
  // isn't a task has its own branch above.
  const pick = (id: string) => {
    if (id === "up" || id === "down") shiftSet(name, id === "up" ? -1 : 1);
    else if (id === "export") exportSavedTools(name);
    else if (id === "exportBtx") exportSetAsBtx(name);
    else if (id === "hide") showToolSet(name, false);
    else if (id === "delete" && none) deleteSet(name);
    else setTask(id as Task);
  };

  // A dragged set is marked to land before this one, a dragged tool inside it. When `draggedKind`
  // gives nothing, `dragOver` isn't called and the drag is left alone.
  return (
    <section
      className="section tool-set"
      aria-label={name}
      onDragOver={(event) => draggedKind() && dragOver(event, draggedKind() === "set" ? "before" : "inside")}
      onDragLeave={dragLeave}
      onDrop={(event) => dropOnSet(event, name)}
    >
      {task === "rename" ? (
        <NameForm name={name} onSave={(typed) => renameSet(name, typed)} onClose={endTask} />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: its menu has a button, and so has moving it
        <div
          ref={head}
          className="group-head"
          draggable
          onDragStart={(event) => startDrag(event, { kind: "set", name })}
          onDragEnd={endDrag}
          onContextMenu={(event) => {
            // Without this the browser's own menu would open as well.
            event.preventDefault();
            setMenu({ x: event.clientX, y: event.clientY });
          }}
        >
          <h3>
            <button type="button" aria-expanded={!collapsed} title={scaleHelp(set)} onClick={() => foldSet(name)}>
              <Icon name={collapsed ? "chevronRight" : "chevronDown"} size={14} />
              <span className="cut">{name}</span>
              <span className="count">{tools.length}</span>
            </button>
          </h3>
          <BarButton
            small
            icon="addColour"
            label={`Add selected to ${name}`}
            help={canAdd ? "Add the selected markups to this set" : "Select markups to add them"}
            disabled={!canAdd}
            onClick={() => saveSelection(name)}
          />
          <BarButton
            small
            icon="more"
            label={`Options for ${name}`}
            opens={menu !== null}
            onClick={() => setMenu(menu ? null : head)}
          />
        </div>
      )}
      {menu && (
        <Menu
          label={`Options for ${name}`}
          rows={rows}
          anchor={menu}
          place={"current" in menu ? underRightEnd : undefined}
          onClose={() => setMenu(null)}
          onPick={pick}
        />
      )}
      {task === "scale" && <DrawingScalePopup set={set} anchor={head} onClose={endTask} />}
      {task === "delete" && (
        <Question
          danger
          text={`Delete the tool set "${name}" and its ${countText(tools.length, "tool")}?`}
          action="Delete"
          onAction={() => deleteSet(name)}
          onCancel={endTask}
        />
      )}
      {!collapsed && <ToolList set={set} tools={tools} sets={sets} />}
    </section>
  );
}

/** The button that opens the menu stands there. */
const underRightEnd: NonNullable<Parameters<typeof Menu>[0]["place"]> = ({ right, bottom }, size, room) => {
  // The gap kept to the edges of the room, in the same unit as the sizes.
  const margin = 8;
  // Lines up the right edges of menu and anchor: a right edge at 300 and a width of 200 give 100.
  // With the edge at 150 the result would be -50, so the margin of 8 is used.
  const left = Math.max(margin, right - size.width);
  // Just under the anchor if the menu fits there, else higher. In a room 600 high, a menu of 200
  // starts at 392 at the lowest, so a bottom of 500 gives 392. A menu of 700 would start at -108
  // and is put at 8, with a height limit of 584.
  const top = Math.max(margin, Math.min(bottom, room.height - size.height - margin));
  return { left, top, maxHeight: room.height - top - margin };
};

/**
 * Without a scale the help is just the name, and `doScale` isn't mentioned even if it is set.
 */
function scaleHelp({ name, baselineScale, doScale }: ToolSet): string {
  if (!baselineScale) return name;
  return `Drawn at ${baselineScale}${doScale ? "; copies follow the page scale" : ""}`;
}

/**
 * Reads the selection when clicked, not as it was at the last render.
 */
function saveSelection(set: string): void {
  const { selection } = appStore.get();
  // Every selected id is exchanged for what `groupRootId` gives. The list isn't thinned out
  // afterwards, so repeated ids would be passed on as they are.
  const roots = callEngine("Reading the selection", (adapter) => selection.map((id) => adapter.groupRootId(id)));
  // Nothing is saved when the call yields no list.
  if (roots) saveMarkupsAsTools(roots, set);
}

type ToolListProps = Pick<SetSectionProps, "set" | "tools" | "sets">;

/** One tab stop; arrow keys go from tool to tool. */
function ToolList({ set, tools, sets }: ToolListProps) {
  // The id of the tool that last had the focus, or null before any had it.
  const [reached, setReached] = useState<string | null>(null);
  // Must come after the hook, which has to run on every render, and before `tools[0]!`, which
  // needs at least one tool.
  if (tools.length === 0) return <p className="quiet no-tools">Empty. Right-click a markup and save it here.</p>;
  // The tool reached last may have been deleted or moved to another set. The first one then takes
  // over, since otherwise Tab could no longer get into the list.
  const tabStop = tools.some(({ id }) => id === reached) ? reached : tools[0]!.id;
  return (
    <ul
      onKeyDown={(event) => {
        // A row being renamed holds an input, and there the arrow keys belong to the caret.
        if (event.target instanceof HTMLInputElement) return;
        // The rows are looked up at each key press, in the order they stand on the page. A row
        // being renamed has no `.saved-tool` button and is passed over.
        moveFocus(event, [...event.currentTarget.querySelectorAll<HTMLElement>(".saved-tool")], "down");
      }}
    >
      {tools.map((tool) => (
        <ToolRow
          key={tool.id}
          tool={tool}
          setName={set.name}
          sets={sets}
          isTabStop={tool.id === tabStop}
          onFocus={() => setReached(tool.id)}
        />
      ))}
    </ul>
  );
}
