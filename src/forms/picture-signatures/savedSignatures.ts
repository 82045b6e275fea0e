/*
 * Keeps a list of saved signatures in a store for the components and in a browser setting for
 * later visits. Changes made here go through `keep`, which updates both, while changes made
 * elsewhere go to the store alone. Whatever is read back is checked entry by entry, since stored
 * data can have any shape.
 */
import { keptSetting } from "@app/model/keptSetting";
import { showToast } from "@app/state/app-store/toasts";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { isBlankSignature } from "./drawnSignatures";

export interface SavedSignature {
  readonly id: string;
  readonly signature: SignaturePicture;
  readonly initials: SignaturePicture | null;
  /** In ms since 1970. */
  readonly createdAt: number;
}

const MAX_SAVED = 10;

const kept = keptSetting("quorvel-markup.signatures", readEntries);
const store = new Store<{ readonly entries: readonly SavedSignature[] }>({ entries: kept.get() });

// Goes straight to the store: the setting already holds these entries, so `keep` would just write
// them again.
kept.onSetElsewhere((entries) => store.set({ entries }));

export function useSavedSignatures(): readonly SavedSignature[] {
  return useStore(store, ({ entries }) => entries);
}

export function removeSignature(index: number): void {
  // `index` is a place in the current list. `toSpliced` copies, so the array that components hold
  // stays as it was.
  keep(store.get().entries.toSpliced(index, 1));
}

export function saveSignature(signature: SignaturePicture, initials: SignaturePicture | null): void {
  const { entries } = store.get();
  // A full list is left alone, so no older signature is pushed out.
  if (entries.length >= MAX_SAVED) {
    showToast("You can keep 10 signatures. Delete one to save another.", "error");
    return;
  }
  const entry = { id: crypto.randomUUID(), signature, initials, createdAt: Date.now() };
  keep([...entries, entry]);
}

function keep(entries: readonly SavedSignature[]): void {
  // The store comes first, so the change shows even when the setting can't be written.
  store.set({ entries });
  if (kept.set(entries)) return;
  showToast("The signature is there until you close this window: the browser has no room to keep it.", "error");
}

function readEntries(stored: unknown): readonly SavedSignature[] {
  // Bad entries go before the cut, so they don't use up any of the ten places.
  return Array.isArray(stored) ? stored.filter(isEntry).slice(0, MAX_SAVED) : [];
}

function isEntry(value: unknown): value is SavedSignature {
  if (!isPlainObject(value)) return false;
  // Missing initials pass the check just as null does.
  const { id, signature, initials = null } = value as Partial<SavedSignature>;
  return typeof id === "string" && isPicture(signature) && (initials === null || isPicture(initials));
}

function isPicture(value: unknown): value is SignaturePicture {
  if (!isPlainObject(value)) return false;
  const picture = value as unknown as SignaturePicture;
  // Ink needs a width above 0, which NaN and undefined fail.
  const isKnown =
    picture.kind === "ink"
      ? Array.isArray(picture.strokes) && picture.strokes.every(isStroke) && picture.width > 0
      : picture.kind === "image" &&
        typeof picture.dataBase64 === "string" &&
        /^image\/(png|jpeg)$/.test(picture.mimeType);
  return isKnown && !isBlankSignature(picture);
}

function isStroke(points: unknown): boolean {
  // The `?.` makes a null point fail the check instead of throwing.
  return Array.isArray(points) && points.every((point) => Number.isFinite(point?.x) && Number.isFinite(point?.y));
}
