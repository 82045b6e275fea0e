import { useSyncExternalStore } from "react";
import type { Subscribable } from "./store";

/**
 * Draws the component again whenever the selected value is another one. A selector gives a member or a plain value:
 * a record that it makes itself would be another one each time.
 */
export function useStore<State, Value>(
  store: Subscribable & { readonly get: () => State },
  selector: (state: State) => Value,
): Value {
  const read = () => selector(store.get());
  return useSyncExternalStore(store.subscribe, read, read);
}
