/*
 * Switches the form design on and off as the app changes, and leads commands and keys to the
 * design commands. Both stores call follow, which keeps isEditing up to date and puts up at most
 * one layer, made for one model. The command and key handlers work on the selection in the design
 * store and tell by their result whether they took the input.
 */
import { appStore } from "@app/state/app-store/appStore";
import { onOtherDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { formCommandHooks } from "@app/state/engine-access/hooks/commandHooks";
import { showRightPanel } from "@app/state/sidePanels";
import type { Point } from "@quorvel/core/geometry/geometry";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { formsStore } from "../formsStore";
import { DesignLayer } from "./DesignLayer";
import { duplicateFields, removeFields } from "./designCommands";
import { designStore, selectFields, setCreateKind } from "./designStore";
import { endDesign } from "./recordDesign";

/** Opens the menu of so many chosen fields at a point of the window. */
type OpenFieldMenu = (at: Point, count: number) => void;

let openFieldMenu: OpenFieldMenu = () => {};
/**
 * The model is kept to notice when the form was read anew and the layer is out of date.
 */
let shown: { readonly layer: DesignLayer; readonly remove: () => void; readonly model: unknown } | null = null;

/** While the Forms tab is shown, the form of the drawing is designed instead of filled in. Gives the function that ends it. */
export function installDesign(openMenu: OpenFieldMenu): () => void {
  openFieldMenu = openMenu;
  formCommandHooks.run = runCommand;
  // Another form may have fields of the same names, which nobody chose.
  const stops = [appStore.subscribe(follow), formsStore.subscribe(follow), onOtherDrawing(() => selectFields([]))];
  // Subscriptions tell of later changes, so the present state is taken up here.
  follow();
  return () => {
    for (const stop of stops) stop();
    delete formCommandHooks.run;
    hide();
  };
}

function follow(): void {
  const { ribbon, doc, tool } = appStore.get();
  const { model } = formsStore.get();
  const isEditing = ribbon === "forms" && doc.phase === "ready" && model !== null;
  // With another tool the layer goes, but the design and its selection stay.
  const isShown = isEditing && tool === "select";
  if (isEditing !== designStore.get().isEditing) {
    designStore.set(isEditing ? { isEditing } : { isEditing, createKind: null });
  }
  // A layer for an older model is removed here, and the lines below then build its successor in
  // the same run.
  if (!isShown || shown?.model !== model) hide();
  if (!isShown || shown || !model) return;
  const engine = callEngine("Designing the form", (adapter) => adapter.engineHandles());
  // Without an engine nothing is shown, and the next change of either store tries again.
  if (!engine) return;
  const { viewer, backend } = engine;
  // The rotation is read at each call, so the layer gets the sheet as it is turned by then.
  const sheetOf = (page: PageIndex) => readerSpace(backend.geometry(page), viewer.rotation);
  const layer = new DesignLayer(viewer, model, sheetOf, openFieldMenu);
  shown = { layer, remove: viewer.addLayer(layer), model };
}

function hide(): void {
  // follow calls this on many changes without a layer, and only the end of a shown one lets go of
  // the file.
  if (shown) endDesign();
  shown?.remove();
  shown?.layer.destroy();
  shown = null;
}

function runCommand(command: string): boolean {
  const { isEditing, selected } = designStore.get();
  if (!isEditing || selected.length === 0) return false;
  if (/^(field:)?delete$/.test(command)) void removeFields();
  else if (/^(field:)?duplicate$/.test(command)) void duplicateFields();
  else if (command === "field:properties") showRightPanel("forms");
  else return false;
  return true;
}

/**
 * Up is positive, so ArrowDown is -1.
 */
const ARROWS: Readonly<Record<string, readonly [right: number, up: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
};
const STEP = 5;

/** Undo and redo are those of the drawing, which has each step of the design. */
export function handleDesignKey(event: KeyboardEvent): boolean {
  const { isEditing, selected, createKind } = designStore.get();
  if (!isEditing) return false;
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
  // A first Escape puts away the kind to be drawn, and a second one clears the selection.
  if (key === "Escape" && createKind) setCreateKind(null);
  else if (selected.length === 0) return false;
  else if (key === "Escape") selectFields([]);
  else if ((ctrlKey || metaKey) && key.toLowerCase() === "d") void duplicateFields();
  else if (ctrlKey || metaKey || altKey) return false;
  else if (key === "Delete" || key === "Backspace") void removeFields();
  else if (Object.hasOwn(ARROWS, key)) {
    const [right, up] = ARROWS[key];
    // ArrowUp nudges by 0 and 5, with Shift by 0 and 1.
    const step = shiftKey ? 1 : STEP;
    shown?.layer.nudge(right * step, up * step);
  } else return false;
  // Keys that weren't taken have returned before this and keep their usual effect.
  event.preventDefault();
  return true;
}
