/*
 * Offers the rows of tools as tabs and again as a dropdown, both fed by the same list and the same
 * handler. While a comparison is open, a Compare entry is added at the end and shown as chosen,
 * though the ribbon in the app store keeps its own value. Choosing another entry closes the
 * comparison before the ribbon changes.
 */
import { chooseRibbonTab } from "@app/commands/tool-choice/chooseTool";
import { ribbonTabs } from "@app/commands/tool-choice/ribbonTabs";
import { closeCompare } from "@app/search/compare/comparison/closeCompare";
import type { RibbonTab } from "@app/state/app-store/appState";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Choice } from "@app/widgets/field/choices";
import { Tabs } from "@app/widgets/Tabs";

const COMPARE = { id: "compare", label: "Compare" } as const;

/** Chooses the row of tools. A narrow window shows the tabs as a list. */
export function Ribbon() {
  const ribbon = useAppStore((state) => state.ribbon);
  const isComparing = useIsComparing();
  const tabs = isComparing ? [...ribbonTabs, COMPARE] : ribbonTabs;
  const chosen = isComparing ? COMPARE.id : ribbon;
  return (
    <nav className="ribbon" aria-label="Toolbars">
      <Tabs label="Toolbars" tabs={tabs} chosen={chosen} onChoose={choose} />
      <span className="ribbon-list">
        <Choice
          label="Toolbar"
          value={chosen}
          choices={tabs.map(({ id, label }) => ({ value: id, label }))}
          onChange={choose}
        />
      </span>
    </nav>
  );
}

function choose(tab: RibbonTab | typeof COMPARE.id): void {
  // Compare is offered only while it is chosen, so picking it changes nothing. The return also
  // narrows the type to a RibbonTab for the call below.
  if (tab === COMPARE.id) return;
  if (viewerStore.get().compare) closeCompare();
  chooseRibbonTab(tab);
}
