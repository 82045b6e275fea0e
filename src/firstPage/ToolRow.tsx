import { parseHexColour, toHexColour } from "@quorvel/core/geometry";
import type { ViewMode } from "@quorvel/viewer/layout/pageLayout";
import { type RefObject, useRef, useState } from "react";
import { toolRegistry } from "../model/tool-registry";
import { type IconName, icons } from "../model/tool-registry/icons";
import { EDIT_COMMANDS, PAGE_COMMANDS, SAVE_COMMAND, VIEW_COMMANDS } from "./commands";
import { changeLook, currentLook, selectedText, writeText } from "./edits";
import type { OpenDrawing } from "./openDrawing";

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

interface RowProps {
  readonly drawing: OpenDrawing;
}

/** Everything that can be done, in one plain row. */
export function ToolRow({
  drawing,
  textField,
  searchField,
}: RowProps & {
  readonly textField: RefObject<HTMLTextAreaElement | null>;
  readonly searchField: RefObject<HTMLInputElement | null>;
}) {
  const { manager, viewer, document, tools } = drawing;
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
      <Look drawing={drawing} />
      <Text drawing={drawing} field={textField} />
      <div>{commands(EDIT_COMMANDS)}</div>
      <Search drawing={drawing} field={searchField} />
      <div>
        {commands(PAGE_COMMANDS)}
        <output>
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
      <div>{commands([SAVE_COMMAND])}</div>
    </header>
  );
}

interface IconButtonProps {
  readonly label: string;
  readonly icon: IconName;
  readonly pressed?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

/** Leaves the keyboard to the drawing. */
function IconButton({ label, icon, pressed, disabled, onClick }: IconButtonProps) {
  const Icon = icons[icon];
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      disabled={disabled}
      onPointerDown={(event) => event.preventDefault()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
    >
      <Icon size={18} strokeWidth={1.75} />
    </button>
  );
}

function Look({ drawing }: RowProps) {
  const look = currentLook(drawing);
  const colour = look ? toHexColour(look.colour) : "#000000";
  return (
    <div>
      <input
        type="color"
        title="Colour"
        aria-label="Colour"
        key={colour}
        defaultValue={colour}
        ref={(field) => {
          const choose = () => changeLook(drawing, { colour: parseHexColour(field!.value)! });
          // React tells of every colour that is tried, the browser's own event of the one chosen.
          field?.addEventListener("change", choose);
          return () => field?.removeEventListener("change", choose);
        }}
      />
      <input
        type="number"
        title="Line width"
        aria-label="Line width"
        min={0}
        max={50}
        step={0.5}
        value={look?.strokeWidth ?? 1}
        onChange={({ target }) => {
          if (target.value && target.checkValidity()) changeLook(drawing, { strokeWidth: target.valueAsNumber });
        }}
      />
    </div>
  );
}

/** What the selected text says. All that is typed until the field is left is one step to undo. */
function Text({ drawing, field }: RowProps & { readonly field: RefObject<HTMLTextAreaElement | null> }) {
  const release = useRef(() => {});
  const markup = selectedText(drawing);
  return (
    <textarea
      ref={field}
      rows={1}
      aria-label="Text of the markup"
      placeholder="Text"
      disabled={!markup}
      value={markup?.contents ?? ""}
      onFocus={() => {
        if (markup) release.current = drawing.history.hold({ rejoin: markup.id });
      }}
      onBlur={() => release.current()}
      onChange={({ target }) => markup && writeText(drawing, markup, target.value)}
      onKeyDown={({ key, currentTarget }) => {
        if (key === "Escape") currentTarget.blur();
      }}
    />
  );
}

function Search({ drawing, field }: RowProps & { readonly field: RefObject<HTMLInputElement | null> }) {
  const { finding } = drawing;
  const [query, setQuery] = useState("");
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        finding.find(query);
      }}
    >
      <input
        ref={field}
        type="search"
        aria-label="Search"
        placeholder="Search"
        value={query}
        onChange={({ target }) => {
          setQuery(target.value);
          if (target.value === "") finding.find("");
        }}
      />
      <IconButton label="Previous hit" icon="chevronUp" onClick={() => finding.find(query, -1)} />
      <IconButton label="Next hit" icon="chevronDown" onClick={() => finding.find(query)} />
      {finding.query && (
        <output>
          {finding.current + 1} / {finding.count}
        </output>
      )}
    </form>
  );
}
