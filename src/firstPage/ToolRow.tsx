/*
 * Renders the controls for an open drawing: a toggle button for each registered tool the drawing
 * has, and buttons made from the command lists, set between the fields for look, text and search.
 * What it shows is read from the drawing during render and nothing is kept here, so it is only as
 * fresh as its last render. Clicks go straight to the tool manager, the viewer or a command's own
 * `run`.
 */
import type { ViewMode } from "@quorvel/viewer/layout/pageLayout";
import type { RefObject } from "react";
import { toolRegistry } from "../model/tool-registry";
import { EDIT_COMMANDS, FILE_COMMANDS, PAGE_COMMANDS, VIEW_COMMANDS } from "./commands";
import { IconButton } from "./IconButton";
import { LookFields } from "./LookFields";
import type { OpenDrawing } from "./openDrawing";
import { SearchForm } from "./SearchForm";
import { TextField } from "./TextField";

/**
 * The record type makes the compiler ask for a name for each mode. The keys become the option
 * values, which is why the cast before `setMode` holds.
 */
const VIEW_MODES: Readonly<Record<ViewMode, string>> = {
  continuous: "Pages below each other",
  single: "One page",
  "facing-continuous": "Two pages, continuous",
  facing: "Two pages",
  "cover-continuous": "Book, continuous",
  cover: "Book",
  "grid-continuous": "Grid, continuous",
  grid: "Grid",
};

interface ToolRowProps {
  readonly drawing: OpenDrawing;
  /**
   * Passed on to TextField, which attaches it to its textarea, so whoever renders the row can
   * reach that element.
   */
  readonly textField: RefObject<HTMLTextAreaElement | null>;
}

/** Everything that can be done, in one plain row. */
export function ToolRow({ drawing, textField }: ToolRowProps) {
  const { manager, viewer, document, tools } = drawing;
  // A command without `isUsable` yields undefined, which is not false, so its button stays
  // enabled.
  const commands = (list: typeof EDIT_COMMANDS) =>
    list.map((command) => (
      <IconButton
        key={command.id}
        label={command.label}
        icon={command.icon}
        disabled={command.isUsable?.(drawing) === false}
        onClick={() => command.run(drawing)}
      />
    ));
  return (
    <header className="tool-row">
      <div>
        {toolRegistry.map(({ id, label, icon }) => {
          const tool = tools.get(id);
          // The registry can list a tool that this drawing has no instance of; it gets no button.
          if (!tool) return null;
          const isActive = manager.active === tool;
          return (
            <IconButton
              key={id}
              label={label}
              icon={icon}
              pressed={isActive}
              onClick={() => manager.activate(tool.name)}
            />
          );
        })}
      </div>
      <LookFields drawing={drawing} />
      <TextField drawing={drawing} field={textField} />
      <div>{commands(EDIT_COMMANDS)}</div>
      <SearchForm drawing={drawing} />
      <div>
        {commands(PAGE_COMMANDS)}
        <output style={{ minWidth: `${2 * String(document.pageCount).length + 2}ch` }}>
          {viewer.currentPage + 1} / {document.pageCount}
        </output>
      </div>
      <div>
        {commands(VIEW_COMMANDS)}
        <output>{Math.round(viewer.zoom * 100)}%</output>
        <select
          aria-label="View mode"
          value={viewer.mode}
          onChange={({ target }) => viewer.setMode(target.value as ViewMode)}
        >
          {Object.entries(VIEW_MODES).map(([mode, name]) => (
            <option key={mode} value={mode}>
              {name}
            </option>
          ))}
        </select>
      </div>
      <div>{commands(FILE_COMMANDS)}</div>
    </header>
  );
}
