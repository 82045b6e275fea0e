/*
 * Builds the drawing tool that belongs to a tool name, from the style and options held in the
 * adapter's state at that moment. `makeTool` sends measuring tools to the document's takeoff,
 * builds the common tools itself, and leaves the rest to hooks that other features fill in.
 * Because the values are read at the time of the call, state has to be updated before a tool is
 * made. Nothing here registers or activates the result.
 */
import { stampById } from "@app/model/stamps/builtInStamps";
import { customStamps } from "@app/model/stamps/customStamps";
import { stampSize } from "@app/model/stamps/dynamicStamp";
import { isMeasuringTool, type MeasuringToolKind, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import { appStore } from "@app/state/app-store/appStore";
import { toolMakerHooks } from "@app/state/engine-access/hooks/adapterHooks";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import { InkTool } from "@quorvel/tools/drawing/ink-select-pan/inkTool";
import { PanTool } from "@quorvel/tools/drawing/ink-select-pan/panTool";
import { SelectTool } from "@quorvel/tools/drawing/ink-select-pan/selectTool";
import { CloudPlusTool } from "@quorvel/tools/drawing/placement/cloudPlusTool";
import { FreeTextTool } from "@quorvel/tools/drawing/placement/freeTextTool";
import { NoteTool } from "@quorvel/tools/drawing/placement/iconTools";
import { StampTool } from "@quorvel/tools/drawing/placement/stampTool";
import { InsertTextTool, ReplaceTextTool, TextMarkupTool } from "@quorvel/tools/drawing/placement/textMarkupTools";
import { ArcTool } from "@quorvel/tools/drawing/point-by-point/arcTool";
import { CalloutTool } from "@quorvel/tools/drawing/point-by-point/calloutTool";
import { PolygonTool } from "@quorvel/tools/drawing/point-by-point/polygonTool";
import { PolylineTool } from "@quorvel/tools/drawing/point-by-point/polylineTools";
import { EllipseTool, RectangleTool } from "@quorvel/tools/drawing/two-point/boxTools";
import { CalibrationTool, LineTool } from "@quorvel/tools/drawing/two-point/lineTools";
import type { Adapter } from "../../engine/adapter";
import { makeEraserTool } from "../eraser-and-placing/eraserTool";
import { engineTextStyle } from "./textLook";

/** Makes a tool anew, in the current style. Its name is the page's, which its markups keep. */
export function makeTool(adapter: Adapter, name: ToolKind): Tool {
  // Leaving early for measuring tools also narrows `name`, so the switch below needs no cases for
  // them. It has no default, so a newly added kind without a case leaves a path that returns
  // nothing, which strict type checking reports.
  if (isMeasuringTool(name)) return makeMeasuringTool(adapter, name);
  const { toolStyle, toolOptions } = adapter.state;
  const style = adapter.engineStyle(name);
  const text = { quadsBetween: adapter.quadsBetween, directionOf: adapter.directionOf };
  switch (name) {
    case "select":
      return new SelectTool({ name });
    case "pan":
      return new PanTool({ name });
    case "line":
    case "arrow":
      // One class serves both names; only `arrow` differs, and the name is passed on so that the
      // two stay distinct.
      return new LineTool({ name, style, arrow: name === "arrow", drawMode: "hybrid" });
    case "polyline":
      return new PolylineTool({ name, style });
    case "polygon":
      return new PolygonTool({ name, style });
    case "cloud":
      // A cloud is a polygon with a cloudy outline, so it is drawn point by point like one.
      return new PolygonTool({ name, style, cloud: { intensity: 2 } });
    case "cloudPlus":
      return new CloudPlusTool({ name, style });
    case "rectangle":
      return new RectangleTool({ name, style });
    case "ellipse":
      return new EllipseTool({ name, style });
    case "arc":
      return new ArcTool({ name, style });
    case "ink":
    case "highlighter":
      return new InkTool({ name, style, highlighter: name === "highlighter", simplifyPen: true });
    case "freeText": {
      // Alignment is passed apart from `style`, since `engineStyleOf` takes only the font
      // decorations from the text's look.
      const { align, verticalAlign } = engineTextStyle(toolStyle);
      return new FreeTextTool({ name, style, initialText: "", align, verticalAlign });
    }
    case "callout": {
      const { align, verticalAlign } = engineTextStyle(toolStyle);
      return new CalloutTool({ name, style, leaderSegments: 1, align, verticalAlign });
    }
    case "note":
      return new NoteTool({ name, style });
    case "stamp": {
      // The subject is first tried as the id of a built-in or custom stamp. If none matches, the
      // subject itself becomes the stamp's name without a size, and an empty subject becomes
      // "Approved".
      const stamp = stampById(toolOptions.subject, customStamps());
      if (stamp) return new StampTool({ name, style, stampName: stamp.label, size: stampSize(stamp) });
      return new StampTool({ name, style, stampName: toolOptions.subject || "Approved" });
    }
    case "calibrate":
      return new CalibrationTool({ name });
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return new TextMarkupTool({ name, type: name, style, text });
    case "insertText":
      return new InsertTextTool({ name, style, text });
    case "replaceText":
      return new ReplaceTextTool({ name, style, text });
    case "eraser":
      // The check is passed as a function, so whether a markup is hidden or locked is asked when
      // the eraser calls it, not when the tool is made.
      return makeEraserTool((markup) => adapter.isHiddenOrLocked(markup));
    case "geoPoint":
    case "redact":
    case "contentEdit":
    case "addText":
    case "addImage":
    case "snip":
      return madeByOthers(adapter, name);
  }
}

function makeMeasuringTool(adapter: Adapter, name: MeasuringToolKind): Tool {
  const { takeoff } = adapter.mk(adapter.needDoc());
  return takeoff.makeTool(name, {
    style: adapter.engineStyle(name),
    settings: adapter.settingsForPage(appStore.get().page - 1),
    // Settings of the markup's page come first, and the markup's own lookup is used only when
    // those are null or undefined.
    settingsAt: (markup) => adapter.chestSettings(markup.page) ?? adapter.settingsFor(markup),
    countGroup: adapter.state.toolOptions.subject || "Count",
    display: adapter.toolDisplay(),
  });
}

/** Tools of features that the adapter doesn't know: points on the ground, redaction, page content. */
function madeByOthers(adapter: Adapter, name: ToolKind): Tool {
  // Both hooks are optional. One that isn't set yields undefined, just like a hook that knows no
  // such tool, and both end in the error below.
  const tool =
    name === "geoPoint" ? toolMakerHooks.makeGeoPoint?.() : toolMakerHooks.make?.(name, adapter.quadsBetween);
  if (!tool) throw new Error(`the ${name} tool has not started`);
  // Only the point tool is given the current style here; `make` gets just the name and the text
  // lookup.
  if (name === "geoPoint") tool.setStyle(adapter.engineStyle(name));
  return tool;
}
