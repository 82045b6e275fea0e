/*
 * Builds the tools that a person can pick, in a map from a tool's kind to the object that handles
 * it. What the tools need from the page around them comes in through the hooks: the text for those
 * that mark it, a way to tell the person something, and a call for each viewport that is drawn.
 * Each call makes new tools, except for the selecting one, which belongs to the caller.
 */
import type { Rect } from "@quorvel/core/geometry";
import type { Tool } from "@quorvel/tools/drawing/base";
import { InkTool, PanTool, type SelectTool } from "@quorvel/tools/drawing/ink-select-pan";
import {
  ClosedPerimeterTool,
  LabelledAreaTool,
  LabelledDistanceTool,
  LabelledEllipseAreaTool,
  LabelledPerimeterTool,
  LabelledRectangleAreaTool,
  SlopeTool,
  VolumeTool,
  WallTool,
} from "@quorvel/tools/drawing/measured-path";
import {
  CloudPlusTool,
  FreeTextTool,
  InsertTextTool,
  NoteTool,
  RedactTool,
  ReplaceTextTool,
  StampTool,
  StyledCountTool,
  TextMarkupTool,
} from "@quorvel/tools/drawing/placement";
import {
  AngleTool,
  ArcTool,
  CalloutTool,
  CutoutTool,
  DiameterTool,
  PolygonTool,
  PolylineTool,
  RadiusTool,
} from "@quorvel/tools/drawing/point-by-point";
import {
  CalibrationTool,
  EllipseTool,
  LineTool,
  RectangleTool,
  ViewportTool,
  WallOpeningTool,
} from "@quorvel/tools/drawing/two-point";
import type { ToolKind } from "../model/tool-registry";
import type { toolText } from "./toolText";

/**
 * Takes over the fields of what `toolText` returns, apart from `hooks`, so a change of `text` or
 * `textAt` there shows up here as a type error.
 */
export interface ToolHooks extends Omit<ReturnType<typeof toolText>, "hooks"> {
  /**
   * Handed in ready made, so the map holds the very object that the caller keeps.
   */
  readonly select: SelectTool;
  tell(sentence: string): void;
  viewportDrawn(page: number, box: Rect): void;
}

/**
 * The keys are the problem codes that the cut-out tool reports, and a code without a sentence here
 * fails the type check where the table is read. A result without a problem tells nothing.
 */
const CUTOUT_PROBLEMS = {
  "too-few-points": "A cut-out needs three corners or more.",
  "self-crossing": "The outline of a cut-out may not cross itself.",
  outside: "A cut-out has to lie inside its area.",
  overlaps: "That part is cut out already.",
  "too-many": "That area has all the cut-outs that it can hold.",
  "no-area": "Draw the cut-out inside a measured area.",
} as const;

/**
 * Read in the same way by the tool for wall openings.
 */
const OPENING_PROBLEMS = {
  "no-wall": "There is no measured wall on this page yet.",
  "bad-size": "The opening has no size.",
} as const;

/** Every tool that draws, by its name in the list of tools. */
export function drawingTools({ select, text, textAt, tell, viewportDrawn }: ToolHooks): Map<ToolKind, Tool> {
  // One class can serve several kinds, told apart by its options: `LineTool` draws lines and
  // arrows, `ArcTool` arcs and arc lengths. The type checks that a key is a `ToolKind`, but not
  // that each `ToolKind` has an entry, so a new kind has to be added by hand.
  return new Map<ToolKind, Tool>([
    ["select", select],
    ["pan", new PanTool()],
    ["highlight", new TextMarkupTool({ type: "highlight", text })],
    ["highlighter", new InkTool({ highlighter: true })],
    ["underline", new TextMarkupTool({ type: "underline", text })],
    ["strikeout", new TextMarkupTool({ type: "strikeout", text })],
    ["squiggly", new TextMarkupTool({ type: "squiggly", text })],
    ["insertText", new InsertTextTool({ text })],
    ["replaceText", new ReplaceTextTool({ text })],
    ["ink", new InkTool()],
    ["freeText", new FreeTextTool()],
    ["note", new NoteTool()],
    ["callout", new CalloutTool()],
    ["rectangle", new RectangleTool()],
    ["ellipse", new EllipseTool()],
    ["arc", new ArcTool()],
    ["polygon", new PolygonTool()],
    ["cloud", new PolygonTool({ cloud: {} })],
    ["cloudPlus", new CloudPlusTool()],
    ["line", new LineTool()],
    ["polyline", new PolylineTool()],
    ["arrow", new LineTool({ arrow: true })],
    ["stamp", new StampTool({ stampName: "Approved" })],
    ["length", new LabelledDistanceTool()],
    ["polylength", new LabelledPerimeterTool()],
    ["area", new LabelledAreaTool()],
    ["ellipseArea", new LabelledEllipseAreaTool()],
    ["rectArea", new LabelledRectangleAreaTool()],
    ["perimeter", new ClosedPerimeterTool()],
    ["count", new StyledCountTool()],
    ["volume", new VolumeTool()],
    ["wallArea", new WallTool()],
    ["arcLength", new ArcTool({ measure: true })],
    ["slope", new SlopeTool()],
    ["cutout", new CutoutTool({ onResult: ({ problem }) => problem && tell(CUTOUT_PROBLEMS[problem]) })],
    ["wallOpening", new WallOpeningTool({ onResult: ({ problem }) => problem && tell(OPENING_PROBLEMS[problem]) })],
    ["angle", new AngleTool()],
    ["radius", new RadiusTool()],
    ["diameter", new DiameterTool()],
    ["viewport", new ViewportTool({ onDrawn: viewportDrawn })],
    ["calibrate", new CalibrationTool()],
    ["redact", new RedactTool({ text, textAt })],
  ]);
}
