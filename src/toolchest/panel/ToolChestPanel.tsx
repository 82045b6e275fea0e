/*
 * Shows the whole tool chest: a head with undo, redo, new set and options, and below it a section
 * for each set that is neither hidden nor unsettled. Sets and open requests come from the chest
 * store and the tools from the app store; they are joined into lists here and handed down. Undo
 * and redo work by button and by keys pressed inside the panel. The options menu imports files by
 * clicking hidden file inputs.
 */
import "./toolChestPanel.css";
import type { ToolSet } from "@app/adapter/tools/toolSets";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import { exportSavedTools, importToolsFile, saveCurrentTool } from "@app/commands/tool-choice/savedTools";
import { editsText } from "@app/model/shortcuts/shortcutKeys";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import type { MenuRow } from "@app/widgets/menu/Menu";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { Empty, Notice } from "@app/widgets/notices";
import { PanelHead } from "@app/widgets/Panel";
import { useEscape } from "@app/widgets/popup/escape";
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { importBtxFile, resolveImportConflict } from "../exchange/importing";
import { chestHistory, redoChest, undoChest } from "../model/chestHistory";
import { showToolSet } from "../model/setEdits";
import { chestLists, chestStore } from "../model/toolChest";
import { newSetFromRequest } from "../using-tools/savingMarkups";
import { NameForm } from "./NameForm";
import { SetSection } from "./SetSection";

const ALL_HIDDEN = "All tool sets are hidden. Options shows them again.";

/** The saved tools in their sets. */
export function ToolChestPanel() {
  const savedTools = useAppStore((state) => state.savedTools);
  const error = useAppStore((state) => state.savedToolsError);
  // `newSet` and `conflict` are requests held in the store: the first opens the name form just as
  // the button in the head does, the second brings up the question about a taken name.
  const { sets: stored, unsettled, newSet, conflict } = useStore(chestStore, (state) => state);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the lists are made of these two
  const { sets, tools } = useMemo(chestLists, [stored, savedTools]);
  const [isNaming, setIsNaming] = useState(false);
  // Only the sections are built from this shorter list. The full `sets` still goes to them and to
  // the options, so hidden sets can be shown again and can be picked as the place to move a tool
  // to.
  const shown = sets.filter(({ name, hidden }) => !hidden && !unsettled.includes(name));
  // The form has two causes, the button and the request in the store. Both must be cleared, or it
  // would stay open.
  const endNaming = () => {
    setIsNaming(false);
    chestStore.set({ newSet: null });
  };
  // The returned function runs when the panel goes away. The store outlives the panel, so a
  // request left unanswered would open the form again the next time.
  useEffect(() => () => chestStore.set({ newSet: null }), []);

  // The tab index of -1 keeps the panel out of the tab order yet lets `onHistoryKey` give it the
  // focus. Sections are keyed by id where there is one, so they keep their state through a rename;
  // a set without an id is keyed by name and starts afresh.
  return (
    <section className="tool-chest" aria-label="Tool chest" tabIndex={-1} onKeyDown={onHistoryKey}>
      <PanelHead title="Tool chest" count={tools.length > 0 ? tools.length : undefined}>
        <HistoryButtons />
        <BarButton icon="folderPlus" label="New tool set" onClick={() => setIsNaming(true)} />
        <OptionsButton sets={sets} hasTools={tools.length > 0} />
      </PanelHead>
      {error && <Notice tone="warn" text={error} />}
      {(isNaming || newSet) && <NameForm onSave={newSetFromRequest} onClose={endNaming} />}
      {conflict && <NameTaken name={conflict.name} />}
      <div className="body">
        {shown.length === 0 && <Empty text={unsettled.length > 0 ? "Loading tool sets..." : ALL_HIDDEN} />}
        {shown.map((set, place) => (
          <SetSection
            key={set.id ?? set.name}
            set={set}
            tools={tools.filter((tool) => tool.set === set.name)}
            sets={sets}
            isFirst={place === 0}
            isLast={place === shown.length - 1}
          />
        ))}
      </div>
    </section>
  );
}

function HistoryButtons() {
  // The last entry of `done` is the next to be undone. With an empty list there is no label, which
  // leaves out the help and disables the button. Redo reads `undone` in the same way.
  const undo = useStore(chestHistory, ({ done }) => done.at(-1)?.label);
  const redo = useStore(chestHistory, ({ undone }) => undone.at(-1)?.label);
  return (
    <>
      <BarButton
        icon="undo"
        label="Undo tool chest change"
        help={undo && `Undo: ${undo}`}
        disabled={!undo}
        onClick={undoChest}
      />
      <BarButton
        icon="redo"
        label="Redo tool chest change"
        help={redo && `Redo: ${redo}`}
        disabled={!redo}
        onClick={redoChest}
      />
    </>
  );
}

/**
 * Undoes or redoes chest changes by key while the focus is inside the panel. A key that isn't used
 * here goes on untouched to handlers further out.
 */
function onHistoryKey(event: KeyboardEvent<HTMLElement>): void {
  // With Shift held the key arrives as "Z", so lower case lets one comparison serve both.
  const key = event.key.toLowerCase();
  // Text fields keep their own undo. Alt is turned away because AltGr is reported as Ctrl with Alt
  // on Windows.
  if (!(event.ctrlKey || event.metaKey) || event.altKey || editsText(event.target)) return;
  // Ctrl+Y and Ctrl+Shift+Z redo, while Ctrl+Shift+Y does nothing.
  const isRedo = event.shiftKey ? key === "z" : key === "y";
  const isUndo = key === "z" && !event.shiftKey;
  const { done, undone, isLatest } = chestHistory.get();
  // Comes before the key is stopped, so when the chest's history isn't the latest the key stays
  // free for another handler.
  if (!isLatest) return;
  if (isUndo && done.length > 0) undoChest();
  else if (isRedo && undone.length > 0) redoChest();
  else return;
  // Reached only after the chest has acted. The key must not set off a second undo further out or
  // in the browser.
  event.preventDefault();
  event.stopPropagation();
  // The row that had the focus may be gone, and the next key is meant for the chest as well.
  const panel = event.currentTarget;
  // The timer gives React time to take the row away, after which the browser reports the body as
  // focused. A focus that sits anywhere else is left there. The panel is read beforehand because
  // `currentTarget` is cleared once the handler is done.
  setTimeout(() => document.activeElement === document.body && panel.focus());
}

/**
 * While one of these is the current tool, saving it is disabled in the options.
 */
const NOT_SAVED: ReadonlySet<ToolKind> = new Set<ToolKind>(["select", "pan", "eraser"]);

function OptionsButton({ sets, hasTools }: { readonly sets: readonly ToolSet[]; readonly hasTools: boolean }) {
  const tool = useAppStore((state) => state.tool);
  const toolsFile = useRef<HTMLInputElement>(null);
  const btxFile = useRef<HTMLInputElement>(null);
  const hidden = sets.filter((set) => set.hidden);
  // The set that receives the current tool when it is saved. If all sets are hidden, `pick` takes
  // the first of them, which relies on there being at least one set.
  const firstShown = sets.find((set) => !set.hidden);
  const rows: MenuRow[] = [
    { id: "save", label: "Save the current tool", icon: "save", disabled: NOT_SAVED.has(tool) },
    "separator",
    { id: "import", label: "Import tool set", icon: "upload" },
    { id: "importBtx", label: "Import Revu tool set (.btx)" },
    { id: "export", label: "Export all", icon: "download", disabled: !hasTools },
    ...(hidden.length > 0 ? (["separator"] as const) : []),
    ...hidden.map(({ name }): MenuRow => ({ id: `show:${name}`, label: `Show "${name}"`, icon: "eye" })),
  ];
  // The rows for hidden sets carry the name in their id: "show:Valves" gives "Valves". The prefix
  // also keeps a set named "save" or "export" from being taken for that command.
  const pick = (id: string) => {
    if (id === "save") saveCurrentTool(toolsById.get(tool)?.label ?? "Tool", (firstShown ?? sets[0]!).name);
    else if (id === "import") toolsFile.current!.click();
    else if (id === "importBtx") btxFile.current!.click();
    else if (id === "export") exportSavedTools();
    else showToolSet(id.slice("show:".length), true);
  };
  // The file inputs stand beside the menu, not in it, so they are still there when the menu has
  // closed and the file dialog returns.
  return (
    <>
      <MenuButton icon="more" label="Options" rows={rows} onPick={pick} />
      <FileInput ref={toolsFile} label="Tool set file" accept=".json,application/json" onPick={importToolsFile} />
      <FileInput ref={btxFile} label="Tool set of another program" accept=".btx" onPick={importBtxFile} />
    </>
  );
}

interface FileInputProps {
  readonly label: string;
  readonly accept: string;
  readonly onPick: (file: File) => unknown;
  readonly ref: React.Ref<HTMLInputElement>;
}

/**
 * The input is never seen; its owner opens the file dialog by calling `click()` through the ref.
 */
function FileInput({ label, accept, onPick, ref }: FileInputProps) {
  return (
    <input
      ref={ref}
      type="file"
      hidden
      aria-label={label}
      accept={accept}
      onChange={({ target }) => {
        // Taken out first, because clearing the value empties the list of files too. Without a
        // chosen file this is undefined and `onPick` isn't called.
        const [file] = target.files ?? [];
        // So that the same file can be picked again.
        target.value = "";
        if (file) void onPick(file);
      }}
    />
  );
}

/**
 * Asks how to settle an import whose set name is taken. It closes nothing itself: it stays until
 * `conflict` is gone from the store.
 */
function NameTaken({ name }: { readonly name: string }) {
  const keepBoth = useRef<HTMLButtonElement>(null);
  // Escape gives the same answer as the Cancel button.
  useEscape(true, () => void resolveImportConflict("cancel"));
  // Puts the focus on "Keep both" as the question appears, so pressing Enter straight away doesn't
  // replace the set.
  useEffect(() => keepBoth.current?.focus(), []);
  return (
    <fieldset className="notice question" aria-label="Tool set name taken">
      <p>A tool set named "{name}" is already here.</p>
      <div className="answers">
        <Button onClick={() => void resolveImportConflict("cancel")}>Cancel</Button>
        <Button onClick={() => void resolveImportConflict("replace")}>Replace</Button>
        <Button ref={keepBoth} kind="primary" onClick={() => void resolveImportConflict("keep-both")}>
          Keep both
        </Button>
      </div>
    </fieldset>
  );
}
