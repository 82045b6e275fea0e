import { hideWidgetsOnSheet } from "@app/adapter/form-fields/hiddenWidgets";
import { remindOfReviews } from "@app/collab/shared-folder/formerReviews";
import { installPageTools } from "@app/commands/content/tools/installPageTools";
import { installDrawingSet } from "@app/commands/drawing-set/open-set/installDrawingSet";
import { watchDocument } from "@app/commands/pages/command-frame/pageFacts";
import { installToolMemory } from "@app/commands/tool-choice/chooseTool";
import { tellLostLetters } from "@app/drawings/exporting/lostLetters";
import { installTabs } from "@app/drawings/tabs/drawingTabs";
import { installTimeline } from "@app/drawings/undo-timeline/timeline";
import { installDesign } from "@app/forms/design/installDesign";
import { installFillTools } from "@app/forms/filling/fillTools";
import { installForms } from "@app/forms/openForm";
import { installSignatures } from "@app/forms/signing-client/checking";
import { watchHiddenComments } from "@app/markuplist/comments/hiddenComments";
import { watchLegends } from "@app/markuplist/legend/legendRefresh";
import { followDrafts } from "@app/measure/draftStore";
import { followMaps } from "@app/measure/geo/georeference/followMaps";
import { watchSpaceLabels } from "@app/measure/spaces/spaceLabels";
import { followWindowWidth } from "@app/state/sidePanels";
import { installToolChest } from "@app/toolchest/installToolChest";
import { runCommand } from "../../menus/commands/runCommand";
import { openWebLink } from "../../sheet/links/following";
import { addLinkOver } from "../../sheet/links/linkMarkups";
import { openFieldMenu } from "../../sheet/menu-actions/openMenus";

/** What runs for as long as the frame is there: each is started with it, and gives the function that ends it. */
export const frameServices: readonly (() => () => void)[] = [
  followDrafts,
  followWindowWidth,
  followMaps,
  installTabs,
  installTimeline,
  watchDocument,
  installDrawingSet,
  installToolMemory,
  installPageTools,
  watchLegends,
  watchSpaceLabels,
  watchHiddenComments,
  tellLostLetters,
  () => remindOfReviews(() => runCommand("together")),
  hideWidgetsOnSheet,
  () => installToolChest(addLinkOver),
  () => installForms(openWebLink),
  installFillTools,
  installSignatures,
  () => installDesign(openFieldMenu),
];
