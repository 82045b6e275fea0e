import type { AppState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { elementsInText, type XmlElement } from "@quorvel/core/guardedXml";
import { OTHER_XFDF_KEY } from "@quorvel/pdf/files/pageExtract";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { measuredScales } from "./measuredPage";

/** The sheet waits for no longer text. */
const MOST_CHARACTERS = 50_000;

interface ToldElements {
  readonly elements: readonly XmlElement[];
  /** Whether all is told that the first page is measured by. */
  readonly areAll: boolean;
}

/**
 * Gives a drawing that comes to the front its page scales and such. At first they stand in its file, where they are found long
 * before its markups are read: so the bars tell the scale as soon as the sheet is there.
 */
export function restoreBeside(adapter: Adapter, open: OpenDrawing): void {
  const { drawing } = open;
  const { beside, ownMarkups } = drawing;
  const areMarkupsAwaited = ownMarkups === "unread";
  const told = areMarkupsAwaited ? elementsInFile(open) : null;
  adapter.restoreOthers(open, beside.length === 0 && told ? told.elements : beside);
  appStore.set({ areMarkupsAwaited, comingScales: areMarkupsAwaited ? scalesToCome(open, told) : null });
}

function scalesToCome(open: OpenDrawing, told: ToldElements | null): AppState["comingScales"] {
  const { drawing } = open;
  if (told) {
    const hasScale = drawing.page in appStore.get().scales || measureStore.get().viewports.length > 0;
    return told.areAll || hasScale ? null : (measuredScales(open) ?? "unknown");
  }
  const isKnown = !draftHooks.mayHave?.(drawing);
  return (isKnown && libraryHooks.comingScales?.(drawing)) || "unknown";
}

/** Null where they can't be found at once, and where others will take their place. */
function elementsInFile({ drawing, backend }: OpenDrawing): ToldElements | null {
  const file = backend.fileObjects(drawing.page - 1);
  if (!file || libraryHooks.keepsMarkups?.(drawing) || draftHooks.mayHave?.(drawing)) return null;
  const { objects, page } = file;
  const catalog = objects.dict(objects.trailer?.entries.get("Root"));
  const text = objects.text(catalog?.entries.get(OTHER_XFDF_KEY)) ?? "";
  if (!catalog || text.length > MOST_CHARACTERS) return null;
  // By these other programs measure, or tell where on earth the page lies. They are read with the markups.
  const hasViewports = page.entries.has("VP");
  const elements = elementsInText(text).filter(({ name }) => name !== "annots"); // markups are the store's alone
  return { elements, areAll: !hasViewports };
}
