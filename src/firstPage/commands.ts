/*
 * Defines the commands that buttons and keys share, each a record with a label, an icon, what to
 * run and an optional check whether it can be used now. The lists are grouped for display and
 * joined for `runKey`, which turns a pressed key into a command or a tool. Commands keep no state
 * of their own and act on the drawing they are given. An id has to match one from the shortcut
 * listing, or no key will reach its command.
 */
import { canEditMarkup } from "@quorvel/tools/selection/markupSelection";
import { columnsOf } from "@quorvel/viewer/layout/viewModes";
import { zoomStep } from "@quorvel/viewer/navigation/zooming";
import { isTextEntryTarget, keyFromEvent, listShortcutCommands, shortcutOwner } from "../model/shortcuts";
import { type IconName, toolRegistry } from "../model/tool-registry";
import { deleteSelected, toggleGroup } from "./edits";
import { chooseDrawing } from "./firstDrawing";
import type { OpenDrawing } from "./openDrawing";

interface Command {
  /** That of its keys. */
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  run(drawing: OpenDrawing): void;
  /**
   * Leaving this out means that the command can be used at any time, since callers compare the
   * answer with false.
   */
  isUsable?(drawing: OpenDrawing): boolean;
  /** Its keys also work while the person types. */
  readonly whileTyping?: true;
}

/**
 * Steps by as many pages as the mode has columns, so with two columns page index 4 leads on to 6
 * or back to 2.
 */
function turnPage({ viewer }: OpenDrawing, direction: number): void {
  viewer.goToPage(viewer.currentPage + direction * columnsOf(viewer.mode));
}

function zoom({ viewer }: OpenDrawing, direction: number): void {
  viewer.setZoom(zoomStep(viewer.zoom, direction));
}

export const EDIT_COMMANDS: readonly Command[] = [
  {
    id: "undo",
    label: "Undo",
    icon: "undo",
    run: ({ history }) => history.undo(),
    isUsable: ({ history }) => history.state.canUndo,
  },
  {
    id: "redo",
    label: "Redo",
    icon: "redo",
    run: ({ history }) => history.redo(),
    isUsable: ({ history }) => history.state.canRedo,
  },
  {
    id: "delete",
    label: "Delete",
    icon: "trash",
    run: deleteSelected,
    // Markups of other people can only be looked at.
    isUsable: ({ selection, store }) =>
      selection.annotations.some((markup) => canEditMarkup(markup, { user: store.currentUser })),
  },
  {
    id: "group",
    label: "Group or ungroup",
    icon: "group",
    run: toggleGroup,
    isUsable: ({ selection }) => selection.size > 1,
  },
];

export const PAGE_COMMANDS: readonly Command[] = [
  { id: "prevPage", label: "Page back", icon: "backward", run: (drawing) => turnPage(drawing, -1) },
  { id: "nextPage", label: "Page forward", icon: "forward", run: (drawing) => turnPage(drawing, 1) },
];

export const VIEW_COMMANDS: readonly Command[] = [
  { id: "zoomOut", label: "Zoom out", icon: "zoomOut", run: (drawing) => zoom(drawing, -1) },
  { id: "zoomIn", label: "Zoom in", icon: "zoomIn", run: (drawing) => zoom(drawing, 1) },
  { id: "fitPage", label: "Fit page", icon: "fitPage", run: ({ viewer }) => viewer.fit("page") },
  { id: "fitWidth", label: "Fit width", icon: "fitWidth", run: ({ viewer }) => viewer.fit("width") },
  {
    id: "rotateCw",
    label: "Turn",
    icon: "rotateCw",
    // Adds a quarter turn to the present rotation; the sum isn't wrapped here, so 270 becomes 360.
    run: ({ viewer }) => viewer.setRotation(viewer.rotation + 90),
  },
];

export const FILE_COMMANDS: readonly Command[] = [
  { id: "open", label: "Open", icon: "open", run: chooseDrawing, whileTyping: true },
  { id: "save", label: "Save", icon: "save", run: (drawing) => void drawing.save(), whileTyping: true },
];

/** What it searches for is written in a field that is always there. */
const SEARCH: Command = {
  id: "search",
  label: "Search text",
  icon: "search",
  run: ({ finding }) => finding.field?.select(),
  whileTyping: true,
};

/**
 * Searched by id and the first match wins, so ids must be unique across the lists.
 */
const COMMANDS = [...EDIT_COMMANDS, ...PAGE_COMMANDS, ...VIEW_COMMANDS, ...FILE_COMMANDS, SEARCH];
const SHORTCUTS = listShortcutCommands(toolRegistry, null);

/** Runs the command or tool whose key was pressed; false when there is none. */
export function runKey(drawing: OpenDrawing, event: KeyboardEvent): boolean {
  // Undefined when the key belongs to nothing; then neither lookup below matches and the answer is
  // false.
  const id = shortcutOwner(SHORTCUTS, {}, keyFromEvent(event), "")?.id;
  const command = COMMANDS.find((candidate) => candidate.id === id);
  // Letters typed into a field must stay text. Tools are held back as well, because for them
  // `command` is undefined.
  if (isTextEntryTarget(event.target) && !command?.whileTyping) return false;
  if (command) {
    if (command.isUsable?.(drawing) !== false) command.run(drawing);
    // A command that can't be used now still owns its key, so the key counts as handled although
    // nothing ran.
    return true;
  }
  // Tools carry the prefix `tool:` in the shortcut listing, which keeps them apart from commands
  // with the same id.
  const tool = toolRegistry.find((candidate) => `tool:${candidate.id}` === id);
  const drawingTool = tool && drawing.tools.get(tool.id);
  if (drawingTool) drawing.manager.activate(drawingTool.name);
  return drawingTool !== undefined;
}
