/** The drawing set that is open: several drawings, worked on as one sequence of sheets. */
import { documentHooks } from "@app/state/engine-access/hooks/commandHooks";
import { followMembers } from "./openSet";
import { followSheetNumbers } from "./sheetNumbers";
import { followTabs, pageBeyondSet } from "./visiting";
import { followWheel } from "./wheelPaging";

/** Lets people page and scroll from one drawing of a set into the next. Gives the function that ends it. */
export function installDrawingSet(): () => void {
  documentHooks.pageBeyond = pageBeyondSet;
  const offs = [followSheetNumbers(), followWheel(), followMembers(), followTabs()];
  return () => {
    if (documentHooks.pageBeyond === pageBeyondSet) documentHooks.pageBeyond = undefined;
    for (const off of offs) off();
  };
}
