/**
 * The commands that the frame, the stage and the keyboard call. One that isn't built yet is a promise, which only fails
 * when it is called; whoever builds it hands it on here: `export { chooseTool } from "@app/commands/tool-choice";`
 */
import { watchDocument } from "@app/commands/pages/command-frame";
import { installToolMemory } from "@app/commands/tool-choice";
import { installTabs } from "@app/drawings/tabs";
import { installTimeline } from "@app/drawings/undo-timeline";
import { watchHiddenComments } from "@app/markuplist/comments/hiddenComments";
import { watchLegends } from "@app/markuplist/legend/legendRefresh";
import { followDrafts } from "@app/measure/draftStore";
import { followMaps } from "@app/measure/geo/georeference";
import { watchSpaceLabels } from "@app/measure/spaces/spaceLabels";
import { installToolChest } from "@app/toolchest/installToolChest";
import { installSelectionMenuActions } from "@app/ui/panels/markup-popup/selectionMenuActions";

import { addLinkOver } from "@app/ui/sheet/links";

// src/commands/markup-and-view
export {
  deleteSelection,
  duplicateSelection,
  redoCommand,
  selectMarkups,
  setAuthorName,
  undoCommand,
} from "@app/commands/markup-and-view";
export { chooseTool } from "@app/commands/tool-choice";
export { saveMarkups } from "@app/drawings/exporting";
export { openPdfDialog, openPdfFiles, openPdfUrl } from "@app/drawings/opening";
export { activate as activateTab, close as closeTab, move as moveTab } from "@app/drawings/tabs";
export { showRightPanel } from "@app/state/sidePanels";
export { hintNoTextCopy, installNoTextDragHint } from "@app/ui/sheet/no-text-hints";

// src/forms: true when designing or filling a field took the key
export const handleFormKey: (event: KeyboardEvent) => boolean = () => false;

/** What runs for as long as the frame is there: each is started with it, and gives the function that ends it. */
export const frameServices: readonly (() => () => void)[] = [
  followDrafts,
  followMaps,
  installTabs,
  installTimeline,
  watchDocument,
  installToolMemory,
  watchLegends,
  watchSpaceLabels,
  watchHiddenComments,
  installSelectionMenuActions,
  () => installToolChest(addLinkOver),
];
