import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";

/** What the person did while markups came in: those that they changed as they are now, and null for deleted ones. */
export type TouchedMarkups = Map<string, Annotation | null>;

/** Notes what the person does, until the function that it gives is called. */
export function followPerson(drawing: Drawing, touched: TouchedMarkups): () => void {
  return drawing.store.events.on("change", ({ origin, added, modified, removed }) => {
    if (origin === "import" || origin === "remote") return;
    for (const markup of [...added, ...modified.map(({ after }) => after)]) touched.set(markup.id, markup);
    for (const { id } of removed) touched.set(id, null);
  });
}

/** Gives the person's own markups back, where those that came in took their place. */
export function putBack(store: AnnotationStore, touched: ReadonlyMap<string, Annotation | null>): void {
  const drawn = [...touched.values()].filter((markup) => markup !== null);
  const deleted = [...touched].filter(([id, markup]) => !markup && store.has(id)).map(([id]) => id);
  store.transaction(
    () => {
      store.put(drawn);
      store.remove(deleted);
    },
    { origin: "import", source: "import", keepDates: true },
  );
}
