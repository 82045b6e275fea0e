/*
 * Gives a component the whole save state, with nothing selected out.
 */
import { useStore } from "@app/state/useStore";
import { type SaveState, saveState } from "./saveState";

export function useSaveState(): SaveState {
  return useStore(saveState, (state) => state);
}
