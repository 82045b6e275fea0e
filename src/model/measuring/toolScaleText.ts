/*
 * Turns the stored scale text of a tool into a drawing scale, or null where none can be read. The
 * text is tried as a ratio, then as the label of an imperial preset, then as an equation of two
 * lengths. A preset is returned as a copy, so the shared list isn't handed out.
 */
import {
  customScale,
  type DrawingScale,
  imperialScalePresets,
  isValidDrawingScale,
} from "@quorvel/measure/scales/drawingScale";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";
import { parseScaleRatio } from "../saved-tools/toolScales";

const MAX_SCALE_TEXT = 64;
const MAX_PAGE_VALUE = 1e6;
const MAX_WORLD_VALUE = 1e9;

const NUMBER = String.raw`(\d+(?:\.\d*)?|\.\d+)`;
const EQUATION = new RegExp(String.raw`^${NUMBER}\s*([a-z]+|")\s*=\s*${NUMBER}\s*([a-z]+|["'])$`, "i");

const inches = { in: "in", inch: "in", '"': "in" } as const;
const pageUnits = new Map<string, DrawingUnit>(Object.entries({ ...inches, pt: "pt", mm: "mm", cm: "cm" } as const));
const worldUnits = new Map<string, DrawingUnit>(
  Object.entries({
    ...inches,
    mm: "mm",
    cm: "cm",
    m: "m",
    km: "km",
    ft: "ft",
    feet: "ft",
    foot: "ft",
    "'": "ft",
    yd: "yd",
    mi: "mi",
  } as const),
);

/** Reads the scale of a saved tool: "1:50", `1/4" = 1'-0"` or "1 in = 20 ft". */
export function parseToolScaleText(stored: unknown): DrawingScale | null {
  if (typeof stored !== "string" || stored.length > MAX_SCALE_TEXT) return null;
  const ratio = parseScaleRatio(stored);
  if (ratio !== null) return customScale(1, "mm", ratio, "mm");
  // The pattern for equations takes a single unit on the right, so `1 in = 20 ft' in"` has to
  // become `1 in = 20 ft` first.
  const text = stored.trim().replace(/\s*ft' in"$/, " ft");
  const bareText = withoutBlanks(text);
  const preset = imperialScalePresets.find(({ label }) => withoutBlanks(label) === bareText);
  return preset ? { ...preset } : parseEquation(text);
}

function withoutBlanks(text: string): string {
  return text.replace(/\s/g, "");
}

function parseEquation(text: string): DrawingScale | null {
  // Without a match both names are empty, which neither map knows, so the next check returns null
  // before the missing numbers are used.
  const [, page, pageName = "", world, worldName = ""] = EQUATION.exec(text) ?? [];
  const pageUnit = pageUnits.get(pageName.toLowerCase());
  const worldUnit = worldUnits.get(worldName.toLowerCase());
  if (!pageUnit || !worldUnit || Number(page) > MAX_PAGE_VALUE || Number(world) > MAX_WORLD_VALUE) return null;
  const scale = customScale(Number(page), pageUnit, Number(world), worldUnit);
  return isValidDrawingScale(scale) ? scale : null;
}
