import type { Library } from "./library";
import type { LocalBackend } from "./libraryItems";

/** The library once it has opened. Connectors and others import this file, not the door: that leads back to them. */
interface OpenedLibrary {
  readonly library: Library;
  readonly store: LocalBackend;
  /** Has other windows read the hub's lists again. */
  readonly announce?: () => void;
}

let opened: OpenedLibrary | null = null;

export function setOpenedLibrary(now: OpenedLibrary | null): void {
  opened = now;
}

export function isLibraryOpen(): boolean {
  return opened !== null;
}

/** Fails with a sentence before the library has opened, as `localStore` does. */
export function library(): Library {
  return needOpened().library;
}

/** For single values of other features, such as an account's tokens. */
export function localStore(): LocalBackend {
  return needOpened().store;
}

/** To be told of changes to what the local store keeps beside the library. */
export function announceChange(): void {
  opened?.announce?.();
}

function needOpened(): OpenedLibrary {
  if (!opened) throw new Error("The library is still opening.");
  return opened;
}
