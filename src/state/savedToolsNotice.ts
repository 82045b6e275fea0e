import { savedToolsHooks } from "@app/model/saved-tools/savedToolStorage";
import { showToast } from "./app-store/toasts";

/** For start-up: people learn of it when their saved tools could not be read and a new list takes their place. */
export function tellOfToolsKeptAside(): void {
  savedToolsHooks.keptAside = () =>
    showToast("Your older saved tools could not be read. They are kept aside in this browser.", "error");
}
