import type { Scale } from "@quorvel/measure/scales/scale";
import type { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { Annotation } from "../markupRecord";
import type { AnnotationStore } from "./annotationStore";

/** Keeps the registry of scales in step with the markups; gives the function that ends it. */
export function syncMarkupScales(store: AnnotationStore, registry: ScaleRegistry): () => void {
  // What the store holds now: a listener that changes markups in turn makes later changes arrive first.
  const pass = (markups: readonly Annotation[]) => {
    if (markups.length > 0) registry.setMany(markups.map(({ id }) => [id, scaleOf(store.get(id))]));
  };
  pass(store.all().filter(scaleOf));
  return store.events.on("change", ({ added, modified, removed }) => {
    const rescaled = modified.filter(({ before, after }) => before.measure !== after.measure);
    pass([...removed.filter(scaleOf), ...added.filter(scaleOf), ...rescaled.map(({ after }) => after)]);
  });
}

function scaleOf(markup: Annotation | undefined): Scale | null {
  return markup?.measure?.settings.scale ?? null;
}
