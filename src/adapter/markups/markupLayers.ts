/*
 * Decides which markups are drawn and which can be reached by the tools, and keeps the app's list
 * of PDF layers in step with the renderer's optional content config. Both decisions rest on state
 * shared through the adapter: the markup layers, what the person hid and what layers of the PDF
 * hide. A change puts a new list or set in place first, then trims the selection and redraws,
 * since both read the new state. The PDF layers are listed from the config at once, and locks,
 * order and widget memberships follow from the file's bytes. Code that resumes after a wait checks
 * that its drawing is still open before it writes.
 */
import type { MarkupLayer, PdfLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import type { LayerOperations } from "@app/state/engine-access/operations/layers";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readLayerName } from "@quorvel/annotations/model/reviewData";
import {
  hiddenByLayers,
  type LayerLookup,
  type OptionalContentMembership,
} from "@quorvel/annotations/pdf/optional-content/membership";
import { isSameList } from "@quorvel/core/isSameList";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { OptionalContentConfig, OptionalContentGroup } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { awaitFirstPaint } from "../documents/lifecycle/awaitFirstPaint";
import type { Adapter } from "../engine/adapter";
import type { InnerLayerOperations } from "../engine/innerOperations";
import type { OpenDrawing } from "../engine/openDrawing";
import { setHiddenWidgets } from "../form-fields/hiddenWidgets";
import { isHiddenByPerson } from "./exchange/layerStates";
import { pdfLayerList } from "./pdfLayerList";
import { areHiddenOnesOn, forgetSwitched, noteSwitched, switchAsBefore } from "./switchedLayers";

/** How many layers of a PDF are listed. */
const MAX_GROUPS = 4096;

/**
 * A markup is out of view or out of reach when its markup layer is hidden or locked, when the person filtered it out, or
 * when the layer of the PDF that it belongs to is off. All are drawn from one filtered list, and the tools get another.
 */
export function layerOperations(adapter: Adapter): LayerOperations & InnerLayerOperations {
  const { state } = adapter;
  // A markup is tied to its layer by name. One whose name matches no listed layer gets undefined
  // here, which counts as visible and unlocked further down.
  const layerOf = ({ data }: Annotation) => {
    const name = readLayerName(data.layer);
    return state.layers.find((layer) => layer.name === name);
  };
  const isFilteredOut = (markup: Annotation) =>
    !!state.doc?.layerHidden.has(markup.id) || (!!state.doc?.hiddenMarkups.size && isHiddenByPerson(state.doc, markup));
  // FilteredLists finds a change by comparing these with the ones it saw last. They have to be
  // replaced, not altered in place, or old results stay in use.
  const filters = () => [state.layers, state.doc?.hiddenMarkups, state.doc?.layerHidden];
  const isOpen = ({ visible, locked }: MarkupLayer) => visible && !locked;
  // The shortcut asks for unlocked layers too, although drawing ignores locks. With one locked
  // layer the drawn list is merely filtered and comes out whole.
  const areAllKept = () => !state.doc?.hiddenMarkups.size && !state.doc?.layerHidden.size && state.layers.every(isOpen);
  // Drawing and reaching need a cache each, because one page list has two answers: a markup on a
  // locked layer is drawn but can't be picked.
  const shownLists = new FilteredLists((markup) => adapter.shownBy(markup), filters, areAllKept);
  /** Always the same list for the same draft, so that a picture of thousands is kept. */
  let besideDraft: {
    readonly shown: readonly Annotation[];
    readonly id: string;
    readonly markups: readonly Annotation[];
  } | null = null;
  const reachableLists = new FilteredLists((markup) => adapter.interactive(markup), filters, areAllKept);

  /** What is hidden or locked by now can't stay selected. */
  function trimSelection(): void {
    const selection = state.doc?.mk?.selection;
    if (!selection) return;
    const kept = selection.annotations.filter((markup) => adapter.interactive(markup));
    // The selection is set only when something dropped out, so an unaffected one is left alone.
    if (kept.length < selection.size) selection.set(kept.map(({ id }) => id));
  }

  const redraw = () => state.viewer?.markup.invalidate();

  return {
    setLayers(layers) {
      // This has to be compared before the new layers are stored. Locking alone changes no
      // picture, so the thumbnails stay as they are then.
      const isSeenAlike = lookOf(layers) === lookOf(state.layers);
      state.layers = layers;
      if (!isSeenAlike) adapter.markAllThumbs();
      if (!state.doc?.mk) return;
      trimSelection();
      redraw();
    },

    setHiddenMarkups(ids) {
      const open = state.doc;
      if (!open) return;
      const before = open.hiddenMarkups;
      // Equal size and every id found means equal sets, so nothing is redrawn.
      if (ids.size === before.size && [...ids].every((id) => before.has(id))) return;
      // The copy gives the filters a new identity and keeps later changes to the caller's set out.
      open.hiddenMarkups = new Set(ids);
      trimSelection();
      redraw();
      adapter.markAllThumbs();
    },

    layerHiddenMarkups: () => state.doc?.layerHidden ?? new Set(),
    drawnOnSheet(id) {
      const markup = state.doc?.mk?.store.get(id);
      return !!markup && adapter.shownBy(markup);
    },

    async readPdfLayers(backend) {
      // The old layers are cleared before the first wait, so that those of another drawing aren't
      // listed meanwhile.
      appStore.set({ pdfLayers: [] });
      setHiddenWidgets(null, null);
      const open = state.doc;
      if (open) open.annotationLayers = new Map();
      const config = await backend.rendererDocument.getOptionalContentConfig({ intent: "display" }).catch((error) => {
        console.warn("The layers of the PDF could not be read:", error);
        return null;
      });
      // Only the listing is cut off here; the config still holds the groups beyond the limit.
      const groups = new Map([...(config ?? [])].slice(0, MAX_GROUPS));
      if (!config || groups.size === 0 || state.doc !== open || !open) return null;
      // Earlier switches are restored first, because the text and the list below read visibility
      // from the config.
      const isSwitched = switchAsBefore(open.drawing, config);
      backend.optionalContentConfig = Promise.resolve(config);
      if (isSwitched) state.viewer?.refreshContent();
      readSeenText(open, config);
      appStore.set({ pdfLayers: pdfLayerList(groups, config.getOrder()) });
      // This isn't awaited: the first list is shown already, and the config is returned without
      // the wait for the file's objects.
      void readLayerObjects(adapter, open, config, groups);
      return config;
    },

    forgetSwitchedLayers() {
      if (state.doc) forgetSwitched(state.doc.drawing);
    },
    showsHiddenLayers: () => !!state.doc && areHiddenOnesOn(state.doc.drawing),

    async setPdfLayerVisible(id, isVisible) {
      const open = state.doc;
      const config = await open?.oc;
      if (!open || !config || state.doc !== open) return;
      config.setVisibility(id, isVisible);
      open.backend.optionalContentConfig = Promise.resolve(config); // kept pictures are known by it to be of other layers
      noteSwitched(open.drawing, config);
      readSeenText(open, config);
      // What is selected may be hidden now.
      state.viewer?.highlights.clear("selection");
      viewerStore.set({ textSelection: null });
      adapter.applyLayerHidden(open, config);
      // Each listed layer is read again from the config, so one that was switched along with this
      // one is told correctly, too.
      appStore.set(({ pdfLayers }) => ({ pdfLayers: pdfLayers.map((layer) => asConfigured(layer, config)) }));
      // Snapping follows what is seen.
      for (const page of open.mk?.snap.pages ?? []) open.mk?.snap.invalidate(page);
      state.viewer?.refreshContent();
      adapter.markAllThumbs();
    },

    applyLayerHidden(open, config) {
      if (state.doc !== open) return;
      const isVisible: LayerLookup = (id) => config?.getGroup(id)?.visible;
      // Widgets have memberships of their own, so they are updated before the early return below,
      // which looks at markups only.
      setHiddenWidgets(open.annotationLayers, config && isVisible);
      const hidden = config ? hiddenByLayers(membershipsOf(open), isVisible) : new Set<string>();
      if (hidden.size === open.layerHidden.size && [...hidden].every((id) => open.layerHidden.has(id))) return;
      // This has to be set before the selection is trimmed, which asks the adapter what is hidden
      // now.
      open.layerHidden = hidden;
      trimSelection();
      redraw();
      adapter.markAllThumbs();
      adapter.publish();
    },

    // Copies are matched to their sources by position, so lists of unequal length are refused
    // whole.
    carryLayer(open, sourceIds, copies) {
      const { looks } = open.drawing;
      if (sourceIds.length !== copies.length) return;
      let isAnyOnLayer = false;
      for (const [index, markup] of copies.entries()) {
        const source = looks.get(sourceIds[index]);
        if (!source?.layers) continue;
        // A copy of a copy points to the first source: when A is copied to B and B to C, C has
        // layerFrom A.
        const layerFrom = source.layerFrom ?? sourceIds[index];
        // Memberships are gathered from the looks, so this entry is what lets the copy hide and
        // show with its source.
        looks.set(markup.id, { markup, appearance: null, layers: source.layers, isReplaced: true, layerFrom });
        isAnyOnLayer = true;
      }
      if (isAnyOnLayer) void open.oc.then((config) => adapter.applyLayerHidden(open, config));
    },

    hidingLayerName(id) {
      const membership = state.doc?.drawing.looks.get(id)?.layers;
      if (!membership) return {};
      // A single group carries its own id, any other membership a list of ids.
      const ids = membership.type === "OCG" ? [membership.id] : membership.ids;
      const { pdfLayers } = appStore.get();
      const layers = ids.map((layerId) => pdfLayers.find((layer) => layer.id === layerId));
      // A layer that is off is named first: with a on and b off, b is told. If no listed one is
      // off, the layer of the first id stands in.
      const layer = layers.find((known) => known && !known.visible) ?? layers[0];
      return layer ? { hiddenByLayer: layer.name } : {};
    },

    hideLockedLayers(open, store) {
      // Bound before onPage is replaced; otherwise the filtered form would call itself without
      // end.
      const raw = store.onPage.bind(store);
      // Drawing needs the unfiltered list, since the filtered one lacks what is locked.
      open.rawOnPage = raw;
      store.onPage = (page) => reachableLists.of(raw(page));
      // The store outlives this showing of its drawing.
      open.offs.push(() => Reflect.deleteProperty(store, "onPage"));
    },

    isHiddenOrLocked(markup) {
      const layer = layerOf(markup);
      return !!layer && (!layer.visible || layer.locked);
    },
    interactive: (markup) => !isFilteredOut(markup) && !adapter.isHiddenOrLocked(markup),
    // Unlike interactive, this ignores locks.
    shownBy: (markup) => !isFilteredOut(markup) && layerOf(markup)?.visible !== false,

    drawable(page) {
      const shown = shownLists.of(state.doc?.rawOnPage?.(page) ?? []);
      const draft = state.doc?.mk?.tools.active?.draft;
      // One that is stored already is still being drawn.
      if (!draft || !shown.some(({ id }) => id === draft.id)) return shown;
      // The list is made again only for another source list or another draft; the source is
      // compared by identity, which works because shownLists hands out the same list while nothing
      // changes.
      if (besideDraft?.shown !== shown || besideDraft.id !== draft.id) {
        besideDraft = { shown, id: draft.id, markups: shown.filter(({ id }) => id !== draft.id) };
      }
      return besideDraft.markups;
    },
    onSheet(page) {
      const markups = adapter.drawable(page);
      const mk = state.doc?.mk;
      const moving = mk?.tools.shift?.moving;
      if (moving) return markups.filter(({ id }) => !moving.ids.has(id)); // they are shown by a picture
      if (!mk || mk.tools.previewIds.size === 0) return markups;
      const { previewIds } = mk.tools;
      return mk.tools.shownOn(page, markups).map((markup) => {
        if (!previewIds.has(markup.id)) return markup;
        try {
          // The stored form goes along as the state before the preview. A null result keeps the
          // markup as it is.
          return adapter.relabel(markup, mk.store.get(markup.id)) ?? markup;
        } catch {
          return markup; // it is drawn with the label that it had
        }
      });
    },
  };
}

function lookOf(layers: readonly MarkupLayer[]): string {
  return layers.map(({ name, visible }) => `${name}:${visible}`).join("|");
}

function membershipsOf({ drawing }: OpenDrawing): Map<string, OptionalContentMembership> {
  const memberships = new Map<string, OptionalContentMembership>();
  for (const [id, { layers }] of drawing.looks) if (layers) memberships.set(id, layers);
  return memberships;
}

function asConfigured(layer: PdfLayer, config: OptionalContentConfig): PdfLayer {
  const visible = config.getGroup(layer.id)?.visible ?? layer.visible;
  // An unchanged layer stays the same object. Headings, whose ids the config doesn't know, keep
  // their visibility.
  return visible === layer.visible ? layer : { ...layer, visible };
}

/** Reads from the file's own objects which layers are locked, how they are ordered, and which fields and links they hide. */
async function readLayerObjects(
  adapter: Adapter,
  open: OpenDrawing,
  config: OptionalContentConfig,
  groups: ReadonlyMap<string, OptionalContentGroup>,
): Promise<void> {
  const { state } = adapter;
  const { bytes } = open.drawing;
  // The sheet comes first.
  if (state.viewer) await awaitFirstPaint(state.viewer);
  // The bytes are compared as well, since the same drawing may have got other bytes while this
  // waited.
  const isCurrent = () => state.doc === open && open.drawing.bytes === bytes;
  if (!bytes || !isCurrent()) return;
  try {
    const { layerFactsOf, loadPdfAsIs, widgetLayerMemberships } = await import("../documents/readers/layerObjects");
    const document = await loadPdfAsIs(bytes);
    if (!isCurrent()) return;
    open.annotationLayers = widgetLayerMemberships(document);
    // The memberships have to be stored before this call, which passes them on to hide the
    // widgets.
    if (open.annotationLayers.size > 0) adapter.applyLayerHidden(open, config);
    const { locked, order } = layerFactsOf(document);
    // Without an order in the file, the list that is published already stays.
    const layers = order.length > 0 ? pdfLayerList(groups, order) : appStore.get().pdfLayers;
    const withLocks = layers.map((layer) => (locked.includes(layer.id) ? { ...layer, locked: true as const } : layer));
    // Visibility is taken from the config once more, as layers may have been switched while the
    // file was read.
    appStore.set({ pdfLayers: withLocks.map((layer) => asConfigured(layer, config)) });
  } catch (error) {
    console.warn("The file doesn't tell more of its layers:", error);
  }
}

/** The filtered form of a list, which stays the same list until its markups or the filters change. */
class FilteredLists {
  #filters: readonly unknown[] = [];
  /**
   * Keyed by the list itself, so a page's list has to be replaced when its markups change. Being
   * weak, it doesn't hold on to lists that are dropped elsewhere.
   */
  #filtered = new WeakMap<readonly Annotation[], readonly Annotation[]>();

  constructor(
    private readonly keeps: (markup: Annotation) => boolean,
    private readonly filtersNow: () => readonly unknown[],
    private readonly areAllKept: () => boolean,
  ) {}

  of(markups: readonly Annotation[]): readonly Annotation[] {
    if (this.areAllKept()) return markups;
    const filters = this.filtersNow();
    if (!isSameList(filters, this.#filters)) {
      this.#filters = filters;
      this.#filtered = new WeakMap();
    }
    const known = this.#filtered.get(markups);
    if (known) return known;
    const kept = markups.filter(this.keeps);
    // When nothing is filtered out the given list itself is returned, so callers that compare by
    // identity see no change.
    const filtered = kept.length === markups.length ? markups : kept;
    this.#filtered.set(markups, filtered);
    return filtered;
  }
}

/** What is selected and copied follows the layers that are shown. */
function readSeenText(open: OpenDrawing, layers: OptionalContentConfig): void {
  const { text, backend } = open;
  const isAllSeen = [...layers].every(([, { visible }]) => visible);
  // With all layers on, the drawing's ordinary text cache is shared. Otherwise each call makes a
  // new one, because pages read under other visibilities would hold the wrong text.
  open.seenText =
    isAllSeen || !text ? text : new PageTextCache(backend, { capacity: text.capacity, read: { onlySeen: true } });
}
