/*
 * Draws the toolbar of a running comparison from its CompareState and sends each click to the
 * comparison's own functions. The mode decides which controls appear: two panes can be synced,
 * while an overlay gets a sheet choice with its aligning tools. When a drawing is compared with
 * itself, the view choice, the Changes button and the second name fall away. Zooming takes two
 * paths, since the panes are zoomed by zoomPanes, but the overlay's zoom is held by the parent and
 * comes in and goes out through the props.
 */
import type { CompareState } from "@app/state/viewer-store/compareState";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Toolbar } from "@app/widgets/bar-controls/Toolbar";
import { Button } from "@app/widgets/button/Button";
import { FileName } from "@app/widgets/FileName";
import { Choice, Segments } from "@app/widgets/field/choices";
import { useEscape } from "@app/widgets/popup/escape";
import { Pill } from "@app/widgets/status";
import { closeCompare } from "../comparison/closeCompare";
import { changeCompare } from "../comparison/comparison";
import { cancelPicks, pickPoints, removeLineUp, setAlign, swapSides, zoomPanes } from "../comparison/runningComparison";
import { clampOverlayZoom } from "./overlayZoom";

/**
 * Zooming out multiplies by 1 / 1.25 = 0.8, so a step in and a step out cancel each other unless a
 * limit is met between them.
 */
const ZOOM_STEP = 1.25;
/**
 * The values stay literal types through "as const", so a chosen one can be passed on as the mode
 * without a cast.
 */
const VIEWS = [
  { value: "side", label: "Side by side" },
  { value: "overlay", label: "Overlay" },
] as const;
const KIND_TEXTS = { added: "Added", removed: "Removed", matched: "" } as const;

interface CompareBarProps {
  readonly compare: CompareState;
  /**
   * Null means the overlay is fitted to its pane; a number is the factor by which its canvas is
   * scaled.
   */
  readonly overlayZoom: number | null;
  readonly onOverlayZoom: (zoom: number | null) => void;
}

export function CompareBar({ compare, overlayZoom, onOverlayZoom }: CompareBarProps) {
  const { mode, sync, same, picks, listView, oldName, newName } = compare;
  const isSide = mode === "side";
  // A fitted overlay has no number to multiply, so the zoom it is shown at is the starting point.
  // Fitted at 0.6, a click on Zoom in asks for 0.6 * 1.25 = 0.75, and from then on the zoom is a
  // fixed number until Fit page sets null again.
  const zoomBy = (factor: number) => {
    if (isSide) zoomPanes(factor);
    else onOverlayZoom(clampOverlayZoom((overlayZoom ?? shownOverlayZoom()) * factor));
  };
  // Any list state but "hidden" counts as pressed, so a click also hides a maximised list. Showing
  // it again brings it back at the side, not maximised.
  const end = (
    <>
      {!same && (
        <BarButton
          icon="listBullet"
          label="Changes"
          word="Changes"
          pressed={listView !== "hidden"}
          onClick={() => changeCompare({ listView: listView === "hidden" ? "side" : "hidden" })}
        />
      )}
      <BarButton icon="close" label="Close compare" shortcut="Escape" onClick={closeCompare} />
    </>
  );
  // Choosing a view also clears the picks, which takes PickStatus and its Escape handling off the
  // bar. The zoom buttons are shared by both views, and each click branches on the mode.
  return (
    <div className="tools-row">
      <Toolbar label="Compare controls" end={end}>
        {!same && (
          <Segments
            label="Compare view"
            value={mode}
            choices={VIEWS}
            onChange={(chosen) => changeCompare({ mode: chosen, picks: null })}
          />
        )}
        {picks && <PickStatus picks={picks} />}
        {isSide && (
          <BarButton
            icon="link"
            label="Sync"
            word="Sync"
            help={sync ? "Scrolling together" : "Scrolling apart"}
            pressed={sync}
            onClick={() => changeCompare({ sync: !sync })}
          />
        )}
        {!isSide && <SheetControls compare={compare} />}
        <i className="divider" />
        {same ? (
          <FileName className="compare-name" name={oldName} title={oldName} />
        ) : (
          <span className="compare-names" title={`Original ${oldName}, revised ${newName}`}>
            <FileName className="compare-name" name={oldName} />
            <BarButton
              icon="swap"
              label="Swap original and revised"
              help={`Original ${oldName}, revised ${newName}`}
              onClick={swapSides}
            />
            <FileName className="compare-name" name={newName} />
          </span>
        )}
        <i className="divider" />
        {/* biome-ignore lint/a11y/useSemanticElements: a field set is for forms */}
        <span className="compare-zoom" role="group" aria-label="Zoom">
          <BarButton icon="zoomOut" label="Zoom out" onClick={() => zoomBy(1 / ZOOM_STEP)} />
          <BarButton
            icon="fitPage"
            label="Fit page"
            onClick={() => (isSide ? zoomPanes("fit") : onOverlayZoom(null))}
          />
          <BarButton icon="zoomIn" label="Zoom in" onClick={() => zoomBy(ZOOM_STEP)} />
        </span>
      </Toolbar>
    </div>
  );
}

/** The fitted zoom is known to the pane alone. */
function shownOverlayZoom(): number {
  // OverlayPane writes the zoom it draws with to this attribute. The pane isn't there while the
  // list of changes is maximised, and the zoom then counts as 1.
  return Number(document.querySelector<HTMLElement>("[data-overlay-zoom]")?.dataset.overlayZoom ?? 1);
}

/**
 * Shown as long as picks exist, even before the first point is set. Escape and the Cancel button
 * both end the picking through cancelPicks.
 */
function PickStatus({ picks }: { readonly picks: NonNullable<CompareState["picks"]> }) {
  useEscape(true, cancelPicks);
  // Two points on each of two sheets make four: with two picked on the old sheet and one on the
  // new, 1 is left.
  const left = 4 - picks.old.length - picks.new.length;
  return (
    <span className="compare-picking" role="status">
      Pick the same two points on each sheet ({left} left)
      <Button kind="link" onClick={cancelPicks}>
        Cancel
      </Button>
    </span>
  );
}

/**
 * Offers what fits the sheet in view. Align disappears once the sheet is lined up by points, and
 * lining up is offered for matched sheets only, as it needs a point pair on both sides.
 */
function SheetControls({ compare }: { readonly compare: CompareState }) {
  const { sheet, sheetInfo, align, linedUp } = compare;
  // Sheets are numbered from 1 and the list from 0, so sheet 3 is entry 2. There may be no entry,
  // which is why the uses below test for it.
  const shown = sheetInfo[sheet - 1];
  const isLinedUp = linedUp.includes(sheet);
  // The values are sheet numbers, not list positions, so a choice can be stored as the sheet
  // directly. An unmatched sheet carries its kind in its label, such as "A-101 (added)".
  const choices = sheetInfo.map(({ label, kind }, index) => ({
    value: index + 1,
    label: kind === "matched" ? label : `${label} (${kind})`,
  }));
  return (
    <>
      <Choice label="Sheet" value={sheet} choices={choices} onChange={(chosen) => changeCompare({ sheet: chosen })} />
      {shown && shown.kind !== "matched" && <Pill text={KIND_TEXTS[shown.kind]} />}
      {!isLinedUp && (
        <BarButton
          icon="snap"
          label="Align"
          word="Align"
          help="Shift to match a sheet re-plotted a little off"
          pressed={align}
          onClick={() => setAlign(!align)}
        />
      )}
      {shown?.kind === "matched" && (
        <BarButton
          icon="crosshair"
          label={isLinedUp ? "Lined up" : "Line up"}
          word={isLinedUp ? "Lined up" : "Line up"}
          help={
            isLinedUp
              ? "Lined up by two points; click to undo"
              : "Pick the same two points on each sheet, for sheets of different size or scale"
          }
          pressed={isLinedUp}
          onClick={() => (isLinedUp ? removeLineUp(sheet) : pickPoints())}
        />
      )}
    </>
  );
}
