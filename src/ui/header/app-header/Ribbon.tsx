import { chooseRibbonTab, ribbonTabs } from "@app/commands/tool-choice";
import type { RibbonTab } from "@app/state/app-store";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { viewerStore } from "@app/state/viewer-store";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { Choice } from "@app/widgets/field";
import { Tabs } from "@app/widgets/tabs";
import { closeCompare } from "../slots";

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
  if (tab === COMPARE.id) return;
  if (viewerStore.get().compare) closeCompare();
  chooseRibbonTab(tab);
}
