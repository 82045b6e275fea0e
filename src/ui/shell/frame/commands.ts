/**
 * The commands that the frame, the stage and the keyboard call. One that isn't built yet is a promise, which only fails
 * when it is called; whoever builds it hands it on here: `export { chooseTool } from "@app/commands/tool-choice";`
 */
import { installTabs } from "@app/drawings/tabs";
import type { ToolKind } from "@app/model/tool-registry";
import { notBuilt } from "@quorvel/core/notBuilt";

export { openPdfDialog, openPdfFiles, openPdfUrl } from "@app/drawings/opening";
export { activate as activateTab, close as closeTab, move as moveTab } from "@app/drawings/tabs";
export { showRightPanel } from "@app/state/sidePanels";

// src/drawings/exporting
export const saveMarkups: (saveAs?: boolean) => Promise<unknown> = notBuilt;

// src/commands/markup-and-view
export const selectMarkups: (ids: readonly string[], reveal?: boolean) => void = notBuilt;
export const deleteSelection: () => void = notBuilt;
export const duplicateSelection: () => void = notBuilt;
export const undoCommand: () => unknown = notBuilt;
export const redoCommand: () => unknown = notBuilt;
export const setAuthorName: (name: string) => void = notBuilt;

// src/commands/tool-choice
export const chooseTool: (tool: ToolKind) => void = notBuilt;

// src/ui/menus/commands: true when it took the key
export const handleViewKey: (event: KeyboardEvent) => boolean = () => false;

// src/forms: true when designing or filling a field took the key
export const handleFormKey: (event: KeyboardEvent) => boolean = () => false;

// src/ui/sheet/no-text-hints
export const hintNoTextCopy: () => void = () => {};
export const installNoTextDragHint: () => () => void = () => () => {};

/** What runs for as long as the frame is there: each is started with it, and gives the function that ends it. */
export const frameServices: readonly (() => () => void)[] = [installTabs];
