import { EntryStore } from "@app/state/browserDatabase";

/** The markups that one person has hidden in a shared drawing, each as in a side file. */
export interface HiddenCopies {
  /** Names the drawing and the person. */
  readonly key: string;
  readonly payloads: readonly string[];
}

const store = new EntryStore<HiddenCopies>("quorvel-hidden-markups", "drawings", "key");

/**
 * What a person shares is in their file in the folder, whatever becomes of the drawing's own. What they hide isn't: this
 * browser keeps it, in case a colleague puts an older drawing in its place.
 */
export async function readHiddenCopies(key: string): Promise<HiddenCopies> {
  return (await store.get(key)) ?? { key, payloads: [] };
}

export function keepHiddenCopies(copies: HiddenCopies): Promise<void> {
  return copies.payloads.length > 0 ? store.put(copies) : store.remove(copies.key);
}
