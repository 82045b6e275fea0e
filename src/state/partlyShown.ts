/** The renderer's documents of which not all can be shown: it is damaged, or there is no memory for it. */
const documents = new WeakSet<object>();
const listeners = new Set<() => void>();

export function notePartlyShown(document: object): void {
  documents.add(document);
  for (const listener of listeners) listener();
}

export function isPartlyShown(document: object): boolean {
  return documents.has(document);
}

/** The answer ends that. */
export function onPartlyShown(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
