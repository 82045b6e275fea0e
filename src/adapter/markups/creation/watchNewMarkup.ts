import { type Drawing, noteTakenBack } from "@app/state/drawing";

/**
 * For a markup that was just added. When it is gone again by the time that the answer is called, and nothing else has
 * changed, a drawing that was saved before counts as saved.
 */
export function watchNewMarkup(drawing: Drawing, id: string): () => void {
  const { changes, savedChanges, store } = drawing;
  const wasSaved = savedChanges === changes - 1;
  let own = 0;
  const off = store.events.on("change", ({ origin, added, removed, modified }) => {
    const touched = [...added, ...removed, ...modified.map(({ after }) => after)];
    if (origin !== "import" && touched.every((markup) => markup.id === id)) own++;
  });
  return () => {
    off();
    const isAlone = drawing.savedChanges === savedChanges && drawing.changes === changes + own;
    if (wasSaved && isAlone && !store.has(id)) noteTakenBack(drawing);
  };
}
