import "./commandSearch.css";
import { keptSetting } from "@app/model/keptSetting";
import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { firstDrawing } from "@app/state/firstDrawing";
import { holdKeys } from "@app/state/typeAhead";
import { useStore } from "@app/state/useStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { type PlaceRule, Popup } from "@app/widgets/popup/Popup";
import { type KeyboardEvent, useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { attemptThenPassKeys } from "../attempt";
import type { AppMenu } from "../menu-bar/menuEntry";
import { type CommandSearchRow, groupSearchRows, MAX_RECENT_COMMANDS, rowKey } from "./searchRows";
import { useSearchRows } from "./useSearchRows";
import { useTextRows } from "./useTextRows";

const MAX_KEY_CHARS = 200;

/** The keys of the rows that were picked last, newest first. */
const kept = keptSetting<readonly string[]>("quorvel-markup.command-recent.v1", (stored) => {
  const isKey = (key: unknown) => typeof key === "string" && key.length <= MAX_KEY_CHARS;
  return Array.isArray(stored) ? stored.filter(isKey).slice(0, MAX_RECENT_COMMANDS) : [];
});

export const recentCommands = kept.get;

export interface CommandSearchProps {
  readonly menus: readonly AppMenu[];
}

const TOP = 72;
const MARGIN = 8;

const inTheMiddle: PlaceRule = (_, popup, room) => ({
  left: Math.max(MARGIN, (room.width - popup.width) / 2),
  top: TOP,
  maxHeight: room.height - TOP - MARGIN,
});

/** One field that finds every command, tool and setting by its words, and places in the drawing by their text. */
export function CommandSearchDialog({ menus }: CommandSearchProps) {
  const [query, setQuery] = useState("");
  const [recent] = useState(() => recentCommands());
  const textRows = useTextRows(query);
  const groups = groupSearchRows(useSearchRows(menus), query, recent, textRows ?? []);
  const rows = groups.flatMap((group) => group.rows);
  const isOpening = useIsOpening();
  const isComplete = textRows !== null && !isOpening;
  const { active, activate, move } = useActiveRow(rows, isOpening);
  const listId = useId();

  const close = () => viewerStore.set({ dialog: null });
  const pick = (row: CommandSearchRow | undefined) => {
    if (!row) return;
    if (row.disabled) {
      if (row.why) showToast(`${row.label}: ${row.why.replace(/\.?$/, ".")}`);
      return;
    }
    if (row.kind !== "text") rememberCommand(rowKey(row));
    const passOnKeys = holdKeys();
    close();
    // The dialog has gone by then, so that one which opens now can take the focus. A press that follows finds the new tool.
    queueMicrotask(() => attemptThenPassKeys(row.label, row.run, passOnKeys));
  };
  const { takeActive, isAwaited } = useTakeActive(query, rows[active], isComplete, pick);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "ArrowDown") move(1);
    else if (event.key === "ArrowUp") move(-1);
    else if (event.key === "Enter") takeActive();
    else if (event.key !== "Tab") return; // nothing else here takes the focus, and the page behind must not
    event.preventDefault();
    event.stopPropagation();
  };
  const optionId = (at: number) => `${listId}-${at}`;
  return (
    <Popup
      anchor={{ x: 0, y: 0 }}
      label="Find a command"
      onClose={close}
      outlivesDrawing
      className="command-search"
      place={inTheMiddle}
    >
      <input
        className="input"
        role="combobox"
        aria-label="Find a command"
        aria-expanded={rows.length > 0}
        aria-controls={listId}
        aria-autocomplete="list"
        aria-busy={isAwaited}
        aria-activedescendant={rows[active] && optionId(active)}
        placeholder="Find a command, tool, setting or text"
        maxLength={80}
        spellCheck={false}
        autoComplete="off"
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={onKeyDown}
      />
      {/* The focus stays in the field, whatever is pressed in the list. */}
      <div id={listId} role="listbox" aria-label="Results" onPointerDown={(event) => event.preventDefault()}>
        {groups.map(({ title, rows: groupRows }) => (
          // biome-ignore lint/a11y/useSemanticElements: a list's group can't be a fieldset
          <div key={title} role="group" aria-label={title}>
            <p aria-hidden="true">{title}</p>
            {groupRows.map((row) => {
              const at = rows.indexOf(row);
              return (
                <Option
                  key={`${at} ${rowKey(row)}`}
                  id={optionId(at)}
                  row={row}
                  isActive={at === active}
                  onPick={() => pick(row)}
                  onHover={() => activate(at)}
                />
              );
            })}
          </div>
        ))}
      </div>
      {query.trim() !== "" && rows.length === 0 && (
        <p className="quiet" role="status" data-searching={!isComplete || undefined}>
          {isComplete ? "No command matches." : "Searching the drawing..."}
        </p>
      )}
    </Popup>
  );
}

/** Whether a drawing is on its way. Most commands work only once it is there. */
function useIsOpening(): boolean {
  const isAwaited = useStore(firstDrawing, (state) => state.isAwaited);
  const phase = useAppStore(({ doc }) => doc.phase);
  return isAwaited || phase === "loading" || phase === "preview";
}

/**
 * Enter takes the active row. While that doesn't work it waits for the drawing and for the places found in it, unless
 * something else is typed.
 */
function useTakeActive(
  query: string,
  row: CommandSearchRow | undefined,
  isComplete: boolean,
  pick: (row: CommandSearchRow | undefined) => void,
) {
  const [awaited, setAwaited] = useState<string | null>(null);
  const canTake = isComplete || (row !== undefined && !row.disabled);
  const isDue = canTake && awaited === query;
  if (awaited !== null && awaited !== query) setAwaited(null);
  const pickAwaited = useEffectEvent(() => {
    setAwaited(null);
    pick(row);
  });
  useEffect(() => {
    if (isDue) pickAwaited();
  }, [isDue]);
  return { takeActive: () => (canTake ? pick(row) : setAwaited(query)), isAwaited: awaited !== null };
}

/**
 * The first row that works is active until the person moves on, and again with each other set of rows. While a drawing is
 * opening it is the first of all: nobody means the next best because the best can't work yet.
 */
function useActiveRow(rows: readonly CommandSearchRow[], isOpening: boolean) {
  const set = rows.map((row) => `${rowKey(row)}${row.disabled ? " -" : ""}`).join("\n");
  const [moved, setMoved] = useState({ set: "", at: 0 });
  const firstWorking = rows.findIndex(({ disabled }) => !disabled);
  const first = isOpening ? 0 : Math.max(0, firstWorking);
  const active = moved.set === set ? moved.at : first;
  return {
    active,
    activate: (at: number) => {
      if (!rows[at]?.disabled) setMoved({ set, at });
    },
    move(step: 1 | -1) {
      for (let by = 1; by <= rows.length; by++) {
        const at = (active + step * by + rows.length * by) % rows.length;
        if (rows[at]!.disabled) continue;
        setMoved({ set, at });
        return;
      }
    },
  };
}

interface OptionProps {
  readonly id: string;
  readonly row: CommandSearchRow;
  readonly isActive: boolean;
  readonly onPick: () => void;
  readonly onHover: () => void;
}

function Option({ id, row, isActive, onPick, onHover }: OptionProps) {
  const { label, path, hint, disabled, why } = row;
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) ref.current?.scrollIntoView({ block: "nearest" });
  }, [isActive]);
  const reason = disabled ? why : undefined;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are those of the field, which keeps the focus
    // biome-ignore lint/a11y/useFocusableInteractive: the same
    <div
      ref={ref}
      id={id}
      role="option"
      aria-selected={isActive}
      aria-disabled={disabled}
      onClick={onPick}
      onPointerMove={isActive ? undefined : onHover}
    >
      <span className="cut" title={label}>
        {label}
      </span>
      <span className="cut quiet">{reason ?? path}</span>
      {hint && <kbd>{hint}</kbd>}
    </div>
  );
}

export function rememberCommand(key: string): void {
  kept.set([key, ...kept.get().filter((other) => other !== key)].slice(0, MAX_RECENT_COMMANDS));
}
