/*
 * Turns the kind of measuring tool a person picked into a ready tool, joining the style, settings
 * and display handed in with sizes and choices from the measuring panel's state. Tools that need
 * the page reach it through the host: its markups, lines, texts and selection. What a tool finds
 * out while drawing comes back through callbacks, which mostly end in a toast; a drawn viewport
 * box goes into the panel's state instead. Count styles are completed on the way with units and,
 * for some saved tools, a page size.
 */
import type { MeasuringToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { sizeIn } from "@app/state/panel-stores/typedSizes";
import type { CountStyle } from "@quorvel/annotations/model/data-records/countStyle";
import { unitSystemOf } from "@quorvel/annotations/model/operations/takeoff";
import type { LengthUnit } from "@quorvel/measure/units/units";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import { ClosedPerimeterTool, VolumeTool } from "@quorvel/tools/drawing/measured-path/areaTools";
import {
  LabelledAreaTool,
  LabelledDistanceTool,
  LabelledEllipseAreaTool,
  LabelledPerimeterTool,
  LabelledRectangleAreaTool,
} from "@quorvel/tools/drawing/measured-path/labelledTools";
import { SlopeTool, WallTool } from "@quorvel/tools/drawing/measured-path/runTools";
import { StyledCountTool } from "@quorvel/tools/drawing/placement/iconTools";
import { ArcTool, isStraightArc } from "@quorvel/tools/drawing/point-by-point/arcTool";
import { DiameterTool, RadiusTool } from "@quorvel/tools/drawing/point-by-point/circleMeasureTools";
import { CutoutTool, type CutoutToolOptions } from "@quorvel/tools/drawing/point-by-point/cutoutTool";
import { AngleTool } from "@quorvel/tools/drawing/point-by-point/polylineTools";
import { ViewportTool } from "@quorvel/tools/drawing/two-point/boxTools";
import { WallOpeningTool, type WallOpeningToolOptions } from "@quorvel/tools/drawing/two-point/wallOpeningTool";
import type { MeasuringToolParts } from "../../engine/takeoffController";
import { CUTOUT_MESSAGES } from "../../tools/drawing-tools/toolLists";
import { savedToolMode } from "../../tools/toolSets";
import { DynamicFillTool } from "../dynamic-fill/dynamicFillTool";
import type { FillProblem } from "../dynamic-fill/rings";
import { sheetTexts } from "../dynamic-fill/writtenAreas";
import { countUnitFamily } from "../labels/countTotals";
import type { TakeoffHost } from "./takeoffHost";

/**
 * Keyed by the problem type, so a new kind of problem does not compile until it has a message
 * here.
 */
const FILL_MESSAGES: Readonly<Record<FillProblem, string>> = {
  "too-many": "Too many outlines on this page to fill.",
  "too-complex": "Too complex to fill here",
  none: "No closed outline round that point.",
};

const DOUBTFUL_FILL = "No room could be told for certain there. Check the outline.";
const SLOW_FILL = "Looking for the room among all the lines of this sheet...";
const STRAIGHT_ARC = "Those three points are on one line, so there is no arc. Place the middle point off the line.";

/** The page's measuring tools, each with what the person has set for it. */
export function makeMeasuringTool(host: TakeoffHost, name: MeasuringToolKind, parts: MeasuringToolParts): Tool {
  const { style, settings, display, countGroup } = parts;
  // Read once, when the tool is made: depth, height, openings, rise and count style are taken from
  // this state. The arc mode and the fill gap are read through functions instead, so a change to
  // them reaches a tool already in use.
  const inputs = measureStore.get();
  const plain = { name, style };
  const measured = { ...plain, settings, display };
  const path = { ...measured, arcMode: () => measureStore.get().arcNext };
  // The typed sizes are read in this unit and the same unit is passed beside them as `depthUnit`,
  // `heightUnit` or `riseUnit`. The two must stay together: a depth read in feet but labelled "m"
  // would give a wrong volume. Any system other than "m" counts as feet.
  const unit = unitSystemOf(settings.scale.world.unit) === "m" ? "m" : "ft";
  const size = (input: "depth" | "height" | "openings" | "slopeRise") => sizeIn(inputs, input, unit);
  // There is no default case, so under strict checks a kind added without a case is reported as a
  // missing return.
  switch (name) {
    case "length":
      return new LabelledDistanceTool({ ...measured, drawMode: "two-clicks" });
    case "polylength":
      return new LabelledPerimeterTool(path);
    case "area":
      return new LabelledAreaTool(path);
    case "perimeter":
      return new ClosedPerimeterTool(path);
    case "rectArea":
      return new LabelledRectangleAreaTool(measured);
    case "ellipseArea":
      return new LabelledEllipseAreaTool(measured);
    case "volume":
      return new VolumeTool({ ...measured, depth: size("depth"), depthUnit: unit });
    case "wallArea":
      return new WallTool({ ...measured, height: size("height"), heightUnit: unit, openings: size("openings") });
    case "slope":
      return new SlopeTool({ ...measured, rise: size("slopeRise"), riseUnit: unit, slopeAs: inputs.slopeAs });
    case "dynamicFill":
      return new DynamicFillTool({
        ...measured,
        markups: (page) => host.drawable(page),
        pageLines: (page) => host.pageLines(page),
        // The host may have no text source; `sheetTexts` is then given undefined and the fill goes
        // on without a host text lookup.
        pageTexts: async (page) => sheetTexts(await host.text?.get(page)),
        settingsAt: parts.settingsAt,
        gap: () => measureStore.get().fillGap,
        onMiss: (problem) => showToast(FILL_MESSAGES[problem], "error"),
        onIslands: (count) => showToast(`Filled, with ${count} ${count === 1 ? "island" : "islands"} cut out.`),
        onDoubt: () => showToast(DOUBTFUL_FILL),
        onWait: tellSlowFill,
        // Asked anew at each call, because the host can leave the front while a slow search is
        // still running.
        isOpen: () => host.isInFront(),
      });
    case "arcLength":
      return new ArcLengthTool({ ...plain, settings, measure: true });
    case "angle":
      return new AngleTool(plain);
    case "radius":
      return new RadiusTool(measured);
    case "diameter":
      return new DiameterTool(measured);
    case "count": {
      const countStyle = countStyleFor(inputs.countStyle, settings.scale.world.unit);
      return new StyledCountTool({ ...plain, group: countGroup, countStyle });
    }
    case "cutout":
      // The target is settled when the tool is made; selecting another markup later does not
      // change this tool's `targetId`.
      return new CutoutTool({ ...plain, targetId: onlySelected(host), onResult: tellCutout });
    case "wallOpening":
      return new WallOpeningTool({ ...measured, settingsAt: parts.settingsAt, onResult: tellOpening });
    case "viewport":
      return new ViewportTool({
        name,
        // The panel's page number is one higher than the tool's: a box drawn on page 0 is stored
        // with page 1. The box is just left pending here; no viewport is added to the page.
        onDrawn: (page, box) => measureStore.set({ pendingViewport: { page: page + 1, box } }),
      });
  }
}

/** The message goes as soon as the room is there. */
function tellSlowFill(): () => void {
  showToast(SLOW_FILL);
  // Keeps the toast just shown, so that the returned function can recognise it. This relies on
  // `showToast` having put it in the store by the time it returns.
  const { toast } = appStore.get();
  return () => {
    // Compared by identity: if another message has taken its place, such as a result or an error,
    // that one stays.
    if (appStore.get().toast === toast) appStore.set({ toast: null });
  };
}

/** Tells people why three points on one line make no arc. */
class ArcLengthTool extends ArcTool {
  override finishPath(): void {
    // The points are judged before the base class finishes the path, so the verdict rests on them
    // as they were placed. With fewer than three, `third` is undefined and no message is shown.
    const [start, second, third] = this.fixedPoints;
    const makesNoArc = third !== undefined && isStraightArc(start, second, third);
    super.finishPath();
    if (makesNoArc) showToast(STRAIGHT_ARC, "error");
  }
}

/** Markers that count lengths or areas say in which unit, and those of a saved tool keep their size on the page. */
export function countStyleFor(style: CountStyle, worldUnit: LengthUnit): CountStyle {
  const { savedTools, activeSavedTool } = appStore.get();
  // Undefined when no saved tool is active or its id is no longer in the list; the style then gets
  // no page size.
  const savedTool = savedTools.find(({ id }) => id === activeSavedTool);
  // The fallback for styles that name no unit. A marker with a length but no `lengthUnit` gets
  // this one, while a unit already chosen is kept. Where the length or area is missing or 0, the
  // spread adds nothing.
  const unit = countUnitFamily(worldUnit);
  return {
    ...style,
    ...(style.lengthEach && { lengthUnit: style.lengthUnit ?? unit }),
    ...(style.areaEach && { areaUnit: style.areaUnit ?? unit }),
    ...(savedTool && savedToolMode(savedTool) === "properties" && { pageSize: style.size }),
  };
}

function onlySelected(host: TakeoffHost): string | null {
  const ids = host.selectedIds();
  // Null for an empty selection as well as for several markups, since neither says which one is to
  // be cut.
  return ids.length === 1 ? ids[0] : null;
}

const tellCutout: CutoutToolOptions["onResult"] = (result) => {
  if (result.ok) showToast("Cut out.");
  else showToast(CUTOUT_MESSAGES[result.problem], "error");
};

/**
 * The keys have to match the problems an opening can report, as `tellOpening` looks the message up
 * by `result.problem`.
 */
const OPENING_MESSAGES = {
  "no-wall": "Draw a wall area first.",
  fixed: "Not taken off: the wall is locked, or somebody else made it.",
  "bad-size": "That opening has no size.",
} as const;

/**
 * Checking `ok` first narrows the result, so `problem` is read on the failing branch alone.
 */
const tellOpening: WallOpeningToolOptions["onResult"] = (result) => {
  if (result.ok) showToast("Opening taken off the wall.");
  else showToast(OPENING_MESSAGES[result.problem], "error");
};
