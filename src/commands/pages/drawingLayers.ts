/** What changes the layers that the PDF itself has. */

import { hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import { presentFiles, withLayersOfTab } from "@app/drawings/exporting/presentFiles";
import type { DrawingContents } from "@app/drawings/undo-timeline/drawingMoment";
import { countText, shortenName } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { OptionalContentMembership } from "@quorvel/annotations/pdf/optional-content/membership";
import type { LayerConfiguration } from "@quorvel/editing/pages/layers/layerConfigs";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import { bytesForEdit } from "./command-frame/drawingBytes";
import { op } from "./command-frame/op";
import { reopenWith } from "./command-frame/reopening";

const MAX_STEP_NAME = 80;
const MAX_NAME_SHOWN = 60;

/** Moves a layer up (-1) or down (1) among those beside it. */
export function moveDrawingLayer(id: string, step: -1 | 1): Promise<boolean> {
  return op("Move layer", async () => {
    const { moveLayer } = await import("@quorvel/editing/pages/layers/layerEdits");
    const { bytes, moved } = await moveLayer(await bytesForEdit(), id, step);
    if (moved) await reopenWith("Move layer", bytes);
  });
}

export function mergeDrawingLayers(ids: readonly string[], into: string): Promise<boolean> {
  return op("Merge layers", async () => {
    const { mergeLayers } = await import("@quorvel/editing/pages/layers/layerEdits");
    const { bytes } = await mergeLayers(await bytesForEdit(), ids, into);
    const { withOtherLayers } = await import("@quorvel/annotations/pdf/optional-content/membership");
    const layers = countText(ids.length, "layer");
    const contents = contentsOnLayers(frontDrawing(), (own) => {
      return withOtherLayers(own, (id) => (ids.includes(id) ? into : id));
    });
    await reopenWith(`Merge ${layers}`, bytes, null, contents);
    showToast(`Merged ${layers}`);
  });
}

/** Makes what is shown now part of the pages, and the hidden layers go. */
export function flattenDrawingLayers(): Promise<boolean> {
  return op("Flatten layers", async () => {
    const { flattenLayers } = await import("@quorvel/editing/pages/layers/layerEdits");
    const hidden = hiddenPdfLayers();
    const { bytes } = await flattenLayers(await bytesForEdit(), hidden);
    const contents = contentsWithoutLayers(frontDrawing(), engineInFront().layerHiddenMarkups());
    await reopenWith("Flatten layers", bytes, null, contents);
    showToast("Flattened the layers");
  });
}

/**
 * What lies on a drawing's pages once its layers are flattened: markups on hidden ones went with these. A tool that took
 * others away gives those that it left.
 */
export function contentsWithoutLayers(
  drawing: Drawing | null,
  gone: ReadonlySet<string>,
  left?: readonly Annotation[],
): DrawingContents {
  const contents = contentsOnLayers(drawing, () => null);
  const markups = (left ?? contents.markups).filter((markup) => {
    return !gone.has(markup.id) && !(isCommentReply(markup) && gone.has(markup.inReplyTo ?? ""));
  });
  return { ...contents, markups };
}

/** What lies on a drawing's pages, once its markups are on other layers. Scales and such stay as they are. */
function contentsOnLayers(
  drawing: Drawing | null,
  change: (own: OptionalContentMembership) => OptionalContentMembership | null,
): DrawingContents {
  const looks = [...(drawing?.looks ?? [])].map(([id, look]) => {
    return [id, { ...look, layers: look.layers && change(look.layers) }] as const;
  });
  return {
    markups: drawing?.store.all() ?? [],
    looks: new Map(looks),
    beside: [],
  };
}

export function applyDrawingLayerConfig(index: number, name: string): Promise<boolean> {
  return op("Layer configuration", async () => {
    const { applyLayerConfig } = await import("@quorvel/editing/pages/layers/layerConfigs");
    const { bytes } = await applyLayerConfig(await bytesForEdit(), index);
    engineInFront().forgetSwitchedLayers(); // they would hide what the configuration shows
    await reopenWith(`Layer configuration ${name}`.slice(0, MAX_STEP_NAME), bytes);
    showToast(`Showing "${name.slice(0, MAX_NAME_SHOWN)}"`);
  });
}

/** Reading them takes the whole file, and showing or hiding a layer changes nothing about them. */
const configsOfBytes = new WeakMap<Uint8Array, Promise<readonly LayerConfiguration[]>>();

/** The configurations of the drawing in front: none where they can't be read, nor for one that is read by ranges. */
export async function readDrawingLayerConfigs(): Promise<readonly LayerConfiguration[]> {
  const bytes = frontDrawing()?.bytes;
  if (!bytes) return [];
  const read = async () => {
    const { readLayerConfigs } = await import("@quorvel/editing/pages/layers/layerConfigs");
    return readLayerConfigs(bytes).catch(() => []);
  };
  const configs = configsOfBytes.get(bytes) ?? read();
  configsOfBytes.set(bytes, configs);
  return configs;
}

/** A page of another file, or a picture, that becomes a layer of the current page. */
export interface LayerSource {
  readonly file: File;
  /** Counted from 1. */
  readonly sourcePage: number;
  readonly name: string;
  readonly position: "centre" | "origin";
  readonly size: "fit" | "same";
  /** The layer that takes it in, in place of a new one. */
  readonly into?: string;
  /** Brings the file's own layers along. */
  readonly copyLayers: boolean;
}

export async function importAsLayer({ file: picked, sourcePage, name, ...placing }: LayerSource): Promise<boolean> {
  const drawing = frontDrawing();
  const page = appStore.get().page - 1;
  const [file] = (await presentFiles("Import as layer", [picked])) ?? [];
  if (!file) return false;
  const importFile = async () => {
    const { importLayerIntoFile, LAYER_LIMITS } = await import("@quorvel/editing/pages/layers/list-and-import");
    if (file.size > LAYER_LIMITS.sourceBytes) throw new Error(`${file.name} is too large (over 64 MB)`);
    const source = await withLayersOfTab(picked, new Uint8Array(await file.arrayBuffer()));
    const place = { page, sourcePage: sourcePage - 1 };
    const { bytes } = await importLayerIntoFile(await bytesForEdit(), { ...placing, ...place, name, source });
    await reopenWith(name ? `Import ${name}`.slice(0, MAX_STEP_NAME) : "Import layer", bytes);
    showToast(`Imported ${shortenName(file.name)} as a layer`);
  };
  return op("Import as layer", importFile, { of: drawing });
}
