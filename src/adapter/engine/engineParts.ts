import type { EnginePart } from "@app/state/app-store/appState";
import { EngineNotReadyError } from "@app/state/app-store/engineNotReady";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import { parseXml } from "@quorvel/core/guardedXml";
import { messageOf } from "@quorvel/core/messageOf";
import { fieldFlagBits } from "@quorvel/forms/fields/fieldFlags";
import { makeScale, worldPerPoint } from "@quorvel/measure/scales/scale";
import { tagText } from "@quorvel/text/search/text-search/searchableText";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { layoutPages } from "@quorvel/viewer/layout/pageLayout";
import type { EnginePartName } from "./innerOperations";

/** One small call into each part of the engine, which fails where the part is missing. */
const PROBES: Readonly<Record<EnginePartName, () => unknown>> = {
  core: () => parseHexColour("#102030"),
  measure: () => worldPerPoint(makeScale(1, "in", 1, "ft")),
  annotations: () => parseXml("<a/>"),
  editing: () => hitMarkups([], 0, { x: 0, y: 0 }, { tolerance: 1 }),
  tools: () => defaultDrawStyle("line"),
  viewer: () => layoutPages([], { mode: "single", zoom: 1, rotation: 0 }),
  text: () => tagText("AHU-03"),
  forms: () => fieldFlagBits([]),
};

/** The parts that the markups of a drawing need. */
export const MARKUP_PARTS: readonly EnginePartName[] = ["annotations", "measure", "editing", "tools"];

/** Null until the parts were checked. */
let missing: ReadonlyMap<EnginePartName, string> | null = null;

/** A part that fails stops nothing here: what needs it says so when it is asked for. */
export function checkEngineParts(probes = PROBES): readonly EnginePart[] {
  const found = new Map<EnginePartName, string>();
  for (const [part, probe] of Object.entries(probes) as [EnginePartName, () => unknown][]) {
    try {
      probe();
    } catch (error) {
      found.set(part, detailOf(error));
    }
  }
  missing = found;
  const parts = Object.keys(probes) as EnginePartName[];
  return parts.map((part) => ({
    name: fullName(part),
    ready: !found.has(part),
    detail: found.get(part) ?? "integrated",
  }));
}

function detailOf(error: unknown): string {
  const message = messageOf(error);
  return /not implemented/i.test(message) ? "contract only, implementation not integrated yet" : message;
}

export function isPartReady(part: EnginePartName): boolean {
  return missing !== null && !missing.has(part);
}

/** Throws for the first part that is missing; before the check none is there. */
export function requireEngine(...parts: readonly EnginePartName[]): void {
  const part = parts.find((candidate) => !isPartReady(candidate));
  if (part) throw new EngineNotReadyError(fullName(part), missing?.get(part));
}

function fullName(part: EnginePartName): string {
  return `@quorvel-engine/${part}`;
}
