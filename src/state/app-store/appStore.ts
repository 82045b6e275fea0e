import { Store } from "../store";
import { type AppState, startState } from "./appState";

/** `dirty` follows the drawing's count of changes: `noteChange` and `noteSaved` change it, and nothing else. */
export type AppPatch = Partial<Omit<AppState, "dirty">> & { readonly dirty?: never };

class AppStore extends Store<AppState, AppPatch> {
  /** Back to the record at start, with the tool styles, saved tools and author as they are stored now. */
  reset(): void {
    this.replace(startState());
  }

  /** For the count of changes alone. */
  publishDirty(dirty: boolean): void {
    if (dirty !== this.get().dirty) this.replace({ ...this.get(), dirty });
  }
}

/** The page's main store. */
export const appStore = new AppStore(startState());
