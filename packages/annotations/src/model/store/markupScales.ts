import type { Scale, ScaleRegistry } from "@quorvel/measure/scales";
import type { Annotation } from "../markupRecord";
import type { AnnotationStore } from "./annotationStore";

/** Keeps the registry of scales in step with the markups; gives the function that ends it. */
export function syncMarkupScales(store: AnnotationStore, registry: ScaleRegistry): () => void {
  const pass = (pairs: readonly (readonly [string, Scale | null])[]) => {
    if (pairs.length > 0) registry.setMany(pairs);
  };
  pass(store.all().filter(scaleOf).map(withScale));
  return store.events.on("change", ({ added, modified, removed }) => {
    const rescaled = modified.filter(({ before, after }) => scaleOf(before) || scaleOf(after));
    pass([
      ...removed.map(({ id }) => [id, null] as const),
      ...added.map(withScale),
      ...rescaled.map(({ after }) => withScale(after)),
    ]);
  });
}

function scaleOf({ measure }: Annotation): Scale | null {
  return measure?.settings.scale ?? null;
}

function withScale(markup: Annotation): readonly [string, Scale | null] {
  return [markup.id, scaleOf(markup)];
}
