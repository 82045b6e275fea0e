import "./leftPanel.css";
import { carriedFilesReading } from "@app/commands/pages/attachments";
import { outlineReading } from "@app/commands/pages/bookmarks";
import { objectDataReading } from "@app/measure/geo/geoStore";
import type { LeftPanel } from "@app/state/app-store";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showLeftPanel } from "@app/state/sidePanels";
import { ToolChestPanel } from "@app/toolchest/panel";
import { AttachedFilesPanel } from "@app/ui/page-dialogs/AttachedFilesPanel";
import { StylePanelBody } from "@app/ui/panels/style/properties";
import { type Preparation, soon, useOnceReady } from "@app/ui/shell/frame/later";
import { BarButton } from "@app/widgets/bar-controls";
import { type Tab, Tabs } from "@app/widgets/tabs";
import type { ComponentType } from "react";
import { BookmarksPanel } from "../bookmarks";
import { LayersPanel } from "../layers";
import { ObjectDataPanel } from "../object-data";
import { PagesPanel } from "../pages";
import { SetSheetsPanel } from "./SetSheetsPanel";
import { SiblingsList } from "./SiblingsList";
import { StampsPanel } from "./StampsPanel";

type TabId = Exclude<LeftPanel, "style" | "stamps">;

const TAB_PANELS: { readonly [id in TabId]: ComponentType } = {
  thumbnails: SheetsTab,
  bookmarks: BookmarksPanel,
  attachments: AttachedFilesPanel,
  layers: LayersPanel,
  objects: ObjectDataPanel,
  tools: ToolChestPanel,
};

/** Tabs that show what is read out of the drawing's file. */
const READINGS: { readonly [id in LeftPanel]?: Preparation } = {
  bookmarks: soon(outlineReading),
  attachments: soon(carriedFilesReading),
  objects: soon(objectDataReading),
};

const TABS = [
  { id: "thumbnails", label: "Sheets", icon: "thumbnails" },
  { id: "bookmarks", label: "Bookmarks", icon: "bookmark" },
  { id: "attachments", label: "Files", icon: "attach" },
  { id: "layers", label: "Layers", icon: "layers" },
  { id: "objects", label: "Object data", icon: "objectData" },
  { id: "tools", label: "Tool sets", icon: "toolChest" },
] as const satisfies readonly Tab<TabId>[];

/** What stands on the left of the drawing. */
export function LeftSidePanel() {
  const chosen = useAppStore(({ panels }) => panels.left);
  const left = useOnceReady(chosen, chosen && READINGS[chosen]);
  if (left === null) return null;
  if (left === "style") return <StylePanel />;
  if (left === "stamps") {
    return (
      <section className="panel" aria-label="Stamps">
        <ClosingHead title="Stamps" />
        <StampsPanel />
      </section>
    );
  }
  const Panel = TAB_PANELS[left];
  return (
    <aside className="panel" aria-label="Sheets, bookmarks, files, layers, object data and saved tools">
      <div className="side-tabs">
        <Tabs
          label="Side panel"
          tabs={TABS.map((tab) => ({ ...tab, helpKey: `left:${tab.id}` }))}
          chosen={left}
          onChoose={(id) => showLeftPanel(id)}
        />
        <span className="fill" />
        <BarButton icon="close" label="Close panel" onClick={() => showLeftPanel(null)} />
      </div>
      <h2 className="unseen">{TABS.find(({ id }) => id === left)?.label}</h2>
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

function ClosingHead({ title }: { readonly title: string }) {
  return (
    <div className="head">
      <h2>{title}</h2>
      <span className="fill" />
      <BarButton
        icon="close"
        label={`Close ${title.toLowerCase()} panel`}
        help="Close panel"
        onClick={() => showLeftPanel(null)}
      />
    </div>
  );
}

function SheetsTab() {
  return (
    <>
      <SetSheetsPanel />
      <SiblingsList />
      <PagesPanel />
    </>
  );
}
