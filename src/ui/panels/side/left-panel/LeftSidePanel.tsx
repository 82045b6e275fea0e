/*
 * Shows one panel on the left of the drawing, chosen by the id it is given. Style and stamps stand
 * alone under a heading with a close button, while the others share a row of tabs and a table that
 * maps each id to its component. The choice is not kept here: tabs and close buttons report to the
 * side panel state, and the new id comes back as a prop.
 */
import "./leftPanel.css";
import type { LeftPanel } from "@app/state/app-store/appState";
import { showLeftPanel } from "@app/state/sidePanels";
import { ToolChestPanel } from "@app/toolchest/panel/ToolChestPanel";
import { AttachedFilesPanel } from "@app/ui/page-dialogs/AttachedFilesPanel";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { PanelHead } from "@app/widgets/Panel";
import { type Tab, Tabs } from "@app/widgets/Tabs";
import type { ComponentType } from "react";
import { StylePanelBody } from "../../style/properties/StylePanelBody";
import { BookmarksPanel } from "../bookmarks/BookmarksPanel";
import { LayersPanel } from "../layers/LayersPanel";
import { ObjectDataPanel } from "../object-data/ObjectDataPanel";
import { PagesPanel } from "../pages/PagesPanel";
import { SetSheetsPanel } from "./SetSheetsPanel";
import { SiblingsList } from "./SiblingsList";
import { StampsPanel } from "./StampsPanel";

/**
 * The two left out have no tab and are dealt with before the table is used.
 */
type TabId = Exclude<LeftPanel, "style" | "stamps">;

/**
 * The mapped type asks for a component for every id, so a new panel id doesn't compile until it
 * has an entry here or is excluded above.
 */
const TAB_PANELS: { readonly [id in TabId]: ComponentType } = {
  thumbnails: SheetsTab,
  bookmarks: BookmarksPanel,
  attachments: AttachedFilesPanel,
  layers: LayersPanel,
  objects: ObjectDataPanel,
  tools: ToolChestPanel,
};

/**
 * The order here is the order of the tabs. The type check rejects unknown ids but not a missing
 * one: a panel without an entry would compile and have neither a tab nor a heading.
 */
const TABS = [
  { id: "thumbnails", label: "Sheets", icon: "thumbnails" },
  { id: "bookmarks", label: "Bookmarks", icon: "bookmark" },
  { id: "attachments", label: "Files", icon: "attach" },
  { id: "layers", label: "Layers", icon: "layers" },
  { id: "objects", label: "Object data", icon: "objectData" },
  { id: "tools", label: "Tool sets", icon: "toolChest" },
] as const satisfies readonly Tab<TabId>[];

/** What stands on the left of the drawing. */
export function LeftSidePanel({ panel }: { readonly panel: LeftPanel }) {
  // Both early returns narrow the id to the tabbed ones, and the lookup in the table below relies
  // on that.
  if (panel === "style") return <StylePanel />;
  if (panel === "stamps") {
    return (
      <section className="panel" aria-label="Stamps">
        <ClosingHead title="Stamps" />
        <StampsPanel />
      </section>
    );
  }
  // The capital letter makes JSX take this as a component and not as an HTML tag. Another tab
  // means another component type, so React unmounts the old panel and its local state goes. What
  // has to last, such as a half typed layer name, must live in a store.
  const Panel = TAB_PANELS[panel];
  return (
    <aside className="panel" aria-label="Sheets, bookmarks, files, layers, object data and saved tools">
      <div className="side-tabs">
        <Tabs
          label="Side panel"
          tabs={TABS.map((tab) => ({ ...tab, helpKey: `left:${tab.id}` }))}
          chosen={panel}
          onChoose={(id) => showLeftPanel(id)}
        />
        <span className="fill" />
        <BarButton icon="close" label="Close panel" onClick={() => showLeftPanel(null)} />
      </div>
      <h2 className="unseen">{TABS.find(({ id }) => id === panel)?.label}</h2>
      <Panel />
    </aside>
  );
}

function StylePanel() {
  return (
    <section className="panel" aria-label="Style">
      <ClosingHead title="Style" />
      <StylePanelBody />
    </section>
  );
}

/**
 * The panels without tabs have no tab row to hold a close button, so it sits in their heading. The
 * title also goes into its label in small letters: "Stamps" gives "Close stamps panel".
 */
function ClosingHead({ title }: { readonly title: string }) {
  return (
    <PanelHead title={title}>
      <BarButton
        icon="close"
        label={`Close ${title.toLowerCase()} panel`}
        help="Close panel"
        onClick={() => showLeftPanel(null)}
      />
    </PanelHead>
  );
}

/**
 * The table takes one component for each tab, so the three parts of this tab are joined here,
 * without an element around them.
 */
function SheetsTab() {
  return (
    <>
      <SetSheetsPanel />
      <SiblingsList />
      <PagesPanel />
    </>
  );
}
