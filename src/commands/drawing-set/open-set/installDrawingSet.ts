/** The drawing set that is open: several drawings, worked on as one sequence of sheets. */
import { documentHooks } from "@app/state/engine-access/hooks/commandHooks";
import { followSheetNumbers } from "./sheetNumbers";
import { pageBeyondSet } from "./visiting";
import { followWheel } from "./wheelPaging";

export {
  activeEntry,
  closeDrawingSet,
  type DrawingSetState,
  drawingSetState,
  isInSet,
  type OtherDrawings,
  otherDrawingsOfSet,
  type SetMember,
  setEntryPaths,
  tabOfMember,
  useDrawingSet,
  useIsSetOpen,
  useSetPosition,
} from "./openSet";
export {
  editSheetInfo,
  moveSetFile,
  openAsSet,
  openSetFilePicker,
  pickFilesToAdd,
  pickMissingSetFiles,
  removeSetFile,
} from "./picking";
export { saveSetFile, saveSetFiles } from "./saveSetFiles";
export { afterOthers, followSetLink, goToSetPage, goToSheet, showMember, visitMembers } from "./visiting";

/** Lets people page and scroll from one drawing of a set into the next. Gives the function that ends it. */
export function installDrawingSet(): () => void {
  documentHooks.pageBeyond = pageBeyondSet;
  const offs = [followSheetNumbers(), followWheel()];
  return () => {
    if (documentHooks.pageBeyond === pageBeyondSet) documentHooks.pageBeyond = undefined;
    for (const off of offs) off();
  };
}
