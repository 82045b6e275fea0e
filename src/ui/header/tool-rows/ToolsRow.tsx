/*
 * Draws the row of tools that belongs to the ribbon tab chosen in the app store, or nothing during
 * a comparison. The view tab has a row of its own; the others share one toolbar, which takes its
 * tools from the tab's entry in `ribbonTabs` and adds extras by tab id. Tabs marked `trailing` end
 * with style, undo, redo and the eraser. The buttons read the store for themselves, so little is
 * passed down but the tab.
 */
import "./toolRows.css";
import { type RibbonTabInfo, ribbonTabs } from "@app/commands/tool-choice/ribbonTabs";
import { useHasGeoAreas } from "@app/measure/geo/geoStore";
import { toolStyleFor } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { RibbonTab } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { useIsComparing } from "@app/state/viewer-store/useViewerStore";
import { PageCommandsGroup } from "@app/ui/menus/command-search/PageCommandsGroup";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { LegendButton } from "@app/ui/panels/measure-row/LegendButton";
import { MeasureToolButton } from "@app/ui/panels/measure-row/MeasureToolButton";
import { noteMissingTarget, refreshStyleContext, useStyleTarget } from "@app/ui/panels/style/properties/styleTarget";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Toolbar } from "@app/widgets/bar-controls/Toolbar";
import { ToolGroupRow } from "@app/widgets/bar-controls/ToolGroupRow";
import { type Preparation, useOnceReady } from "@app/widgets/late-views/later";
import { addLink } from "../../sheet/links/linkMarkups";
import * as slots from "../slots";
import { ToolButton } from "../ToolButton";
import { useIsReady } from "../useIsReady";
import { EditCommands, UndoButtons } from "./EditCommands";
import { ViewToolsRow } from "./ViewToolsRow";

/** These show the colour that they will draw with. */
const MARKED_TOOLS: ReadonlySet<ToolKind> = new Set([
  ...(["highlight", "highlighter", "underline", "strikeout", "squiggly"] as const),
  ...(["ink", "note", "insertText", "replaceText"] as const),
]);

/** Tabs that would be empty without these, or grow by a line when they come. */
const LATE_TOOLS: { readonly [tab in RibbonTab]?: readonly Preparation[] } = {
  measure: [slots.ScaleControl, slots.MeasureToolOptions],
  forms: [slots.FormsToolbar],
  fillsign: [slots.FillAndSignBar],
};

/** The tools of the chosen ribbon tab. A comparison has the room to itself. */
export function ToolsRow() {
  const isComparing = useIsComparing();
  const ribbon = useAppStore((state) => state.ribbon);
  // The row is drawn from `shown`, not from `ribbon`, so that a tab with late parts appears
  // together with them. The lookup below needs an entry in `ribbonTabs` for each id that can come
  // out here; without one, reading `tab.id` throws.
  const shown = useOnceReady(ribbon, LATE_TOOLS[ribbon] ?? []);
  const tab = ribbonTabs.find(({ id }) => id === shown)!;
  // Has to stay below the hooks: React needs the same hooks in the same order on each render, also
  // when a comparison starts or ends.
  if (isComparing) return null;
  return (
    <section className="tools-row" aria-label="Tools">
      {tab.id === "view" ? <ViewToolsRow /> : <TabTools key={tab.id} tab={tab} />}
    </section>
  );
}

/**
 * Mounted with the tab's id as its key, so a change of tab builds a new toolbar instead of
 * carrying over the state of the last one.
 */
function TabTools({ tab }: { readonly tab: RibbonTabInfo }) {
  const { id, label, tools, trailing } = tab;
  const { key: keyOf, tip } = useShortcutHints();
  // Follows the active tool on the measure tab alone. Elsewhere the selector gives undefined
  // whatever the tool is, so choosing another one changes nothing here.
  const wrapsFor = useAppStore(({ tool }) => (id === "measure" ? tool : undefined));
  // The scale control, the measuring options, the redaction toolbar and the property bar are
  // rendered for each tab that gets here; no condition on the tab decides about them in this
  // place.
  return (
    <Toolbar label={`${label} tools`} end={trailing && <LastTools />} wrapsFor={wrapsFor}>
      {id === "measure" ? <MeasureTools /> : tools.map((tool) => <TabTool key={tool} tool={tool} />)}
      <slots.ScaleControl />
      <slots.MeasureToolOptions arcTip={tip("Next edge: arc", "arcNext")} />
      {id === "edit" && <EditCommands />}
      {id === "insert" && <LinkButton />}
      {id === "insert" && <PageCommandsGroup />}
      <slots.RedactionToolbar />
      {id === "forms" && <slots.FormsToolbar keyOf={keyOf} />}
      {id === "fillsign" && <slots.FillAndSignBar />}
      <slots.MarkupPropertyBar />
    </Toolbar>
  );
}

function TabTool({ tool }: { readonly tool: ToolKind }) {
  // An empty colour counts as none: `||` below turns it into undefined, where `??` would pass the
  // empty string on as a mark.
  const colour = useAppStore(({ toolStyles }) => toolStyleFor(toolStyles, tool).color);
  return <ToolButton tool={tool} mark={MARKED_TOOLS.has(tool) ? colour || undefined : undefined} />;
}

function LinkButton() {
  const isReady = useIsReady();
  const help = "Add link to the selected text or markup";
  return <BarButton icon="link" label="Add link" help={help} disabled={!isReady} onClick={addLink} />;
}

function MeasureTools() {
  const activeTool = useAppStore(({ tool }) => tool);
  const isShown = useAppStore(({ panels }) => panels.right === "quantities");
  const isReady = useIsReady();
  const hasGeoAreas = useHasGeoAreas();
  return (
    <>
      <ToolGroupRow activeTool={activeTool} hasGeoAreas={hasGeoAreas} GroupButton={MeasureToolButton} />
      <i className="divider" />
      <BarButton
        icon="totals"
        label="Quantities"
        word="Quantities"
        pressed={isShown}
        disabled={!isReady}
        onClick={() => showRightPanel("quantities", true)}
      />
      <LegendButton />
    </>
  );
}

/** Style, undo and redo, and the eraser, which keep their places at the right end. */
function LastTools() {
  return (
    <>
      <i className="divider" />
      <StyleButton />
      <i className="divider" />
      <UndoButtons />
      <ToolButton tool="eraser" />
    </>
  );
}

/**
 * With one of these active and nothing selected, a press on the Style button doesn't count as
 * waiting for a target.
 */
const STYLELESS_TOOLS: readonly ToolKind[] = ["select", "pan", "eraser", "calibrate"];

function StyleButton() {
  const isShown = useAppStore(({ panels }) => panels.left === "style");
  const hasTarget = useStyleTarget();
  const press = () => {
    // Read at the moment of the press and not subscribed to, so the button needn't render again
    // whenever the selection or the tool changes.
    const { selection, tool } = appStore.get();
    // For example, with the panel open and no target yet, the ink tool gives true even with
    // nothing selected, and the press only refreshes. With pan and an empty selection it is false,
    // and the press goes on to `showLeftPanel`.
    const isWaiting = isShown && !hasTarget && (selection.length > 0 || !STYLELESS_TOOLS.includes(tool));
    // The panel is open, but hasn't seen yet that there is something to style.
    if (isWaiting) return refreshStyleContext();
    showLeftPanel("style", true);
    // `isShown` still has its value from the last render, so the call above doesn't affect this
    // test: it passes only for a press made while the panel was not showing.
    if (!isShown) noteMissingTarget();
  };
  return <BarButton icon="palette" label="Style" pressed={isShown} onClick={press} />;
}
