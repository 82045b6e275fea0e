/*
 * Lists the services whose mode is not "off" in a menu and connects the one that is picked. A pick
 * runs in the background: once an account comes back, a toast names it and its page opens.
 */
import type { CloudServiceId } from "@app/model/hub/accounts";
import { showToast } from "@app/state/app-store/toasts";
import { navigateHub, useHubStore } from "@app/state/hubStore";
import { MenuButton } from "@app/widgets/menu/MenuButton";
import { connectAccount } from "../../cloud/connectors/connectAccount";
import { serviceStates } from "../../cloud/serviceCatalogue";
import { tellFailure } from "../../tellFailure";

/** Connects an account of any service that this site can use. */
export function AddAccountMenu() {
  const hub = useHubStore((state) => state);
  const rows = serviceStates(hub)
    .filter(({ mode }) => mode !== "off")
    .map(({ spec, mode }) => ({
      id: spec.id,
      label: spec.id === "local" && !canWriteFolders() ? `${spec.label} (read-only here)` : spec.label,
      hint: mode === "test" ? "Test service" : undefined,
    }));
  return <MenuButton icon="zoomIn" label="Add account" face="Add account" rows={rows} onPick={connect} />;
}

const canWriteFolders = () => "showDirectoryPicker" in window;

function connect(service: CloudServiceId): void {
  const connecting = async () => {
    const account = await connectAccount(service);
    // Without an account there is neither a toast nor a change of page.
    if (!account) return;
    showToast(`Connected ${account.label}.`);
    // A docusign account has no page to open here, so the person stays where they are.
    if (service !== "docusign") navigateHub({ view: "account", account: account.id });
  };
  tellFailure(connecting());
}
