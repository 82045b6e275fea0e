import { setAuthorName } from "@app/commands/markup-and-view/markups";
import { DEFAULT_SESSION_SERVER, type HubSettings, keptHubSettings } from "@app/model/hub/hubState";
import { type HubProfile, keptProfile } from "@app/model/hub/person";
import { hubStore } from "@app/state/hubStore";
import { adoptSiteServer } from "./siteServer";

/** Who the person is, here and for the session server. A name is that of their markups, too. */
export function setProfile(profile: HubProfile): void {
  hubStore.set({ profile });
  keptProfile.set(profile);
  if (profile.name) setAuthorName(profile.name);
}

keptProfile.onSetElsewhere((profile) => hubStore.set({ profile }));

/**
 * An empty address is the one of the beginning again: the site's, where it names one. One that the site named stays the site's:
 * it may name another.
 */
export function setSessionServer(address: string): void {
  const sessionServer = address.trim() || DEFAULT_SESSION_SERVER;
  if (sessionServer !== hubStore.get().settings.sessionServer) changeSettings({ sessionServer });
  void adoptSiteServer();
}

/** Offers test services for the accounts that the site hasn't set up. */
export function setTestServices(isOn: boolean): void {
  changeSettings({ testServices: isOn });
}

/** Only what was chosen is stored. */
function changeSettings(changed: Partial<HubSettings>): void {
  hubStore.set(({ settings }) => ({ settings: { ...settings, ...changed } }));
  keptHubSettings.set({ ...keptHubSettings.get(), ...changed });
}
