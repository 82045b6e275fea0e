/*
 * Holds the state of the hub in one store and keeps its route in step with the fragment of the
 * page's address. Going somewhere writes the store and then the address, while the browser's own
 * navigation events carry the address back into the store. Dialogs live in the same store but
 * never in the address.
 */
import { type HubState, initialHubState } from "@app/model/hub/hubState";
import { type HubRoute, parseRoute, routeFragment } from "@app/model/hub/routes";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";

const page = typeof window === "undefined" ? null : window;

/** What the hub and the live sessions show. */
export const hubStore = new Store<HubState>(initialHubState(page?.location.hash ?? ""));

export function useHubStore<Value>(selector: (state: HubState) => Value): Value {
  return useStore(hubStore, selector);
}

const routeOfPage = () => parseRoute(page?.location.hash ?? "");
// Going back or forward also closes the dialog, which belongs to the view that was left.
page?.addEventListener("popstate", () => hubStore.set({ route: routeOfPage(), dialog: null }));
page?.addEventListener("hashchange", () => hubStore.set({ route: routeOfPage() }));

/** Nothing else writes the fragment of the page's address. */
export function navigateHub(route: HubRoute): void {
  hubStore.set({ route, dialog: null });
  const fragment = routeFragment(route);
  // `pushState` fires neither event, hence the store is set by hand above. The comparison avoids a
  // second history entry for the same place.
  if (page && page.location.hash !== fragment) page.history.pushState(null, "", fragment);
}

export function openHubDialog(id: string, arg: unknown = null): void {
  hubStore.set({ dialog: { id, arg } });
}

export function closeHubDialog(): void {
  hubStore.set({ dialog: null });
}

/** Has the hub's views read the library again. */
export function bumpHubVersion(): void {
  hubStore.set(({ version }) => ({ version: version + 1 }));
}
