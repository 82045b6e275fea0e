import { hubStore } from "@app/adapter/models/hubStore";
import { setAuthorName } from "@app/commands/markup-and-view/markups";
import {
  DEFAULT_SESSION_SERVER,
  type HubProfile,
  type HubSettings,
  PROFILE_KEY,
  SETTINGS_KEY,
} from "@app/model/hub/hubState";
import { storeText } from "@app/state/browserStorage";

/** Who the person is, here and for the session server. A name is that of their markups, too. */
export function setProfile(profile: HubProfile): void {
  hubStore.set({ profile });
  storeText(PROFILE_KEY, JSON.stringify(profile));
  if (profile.name) setAuthorName(profile.name);
}

/** An empty address is the one of the beginning again. */
export function setSessionServer(address: string): void {
  changeSettings({ sessionServer: address.trim() || DEFAULT_SESSION_SERVER });
}

/** Offers test services for the accounts that the site hasn't set up. */
export function setTestServices(isOn: boolean): void {
  changeSettings({ testServices: isOn });
}

function changeSettings(changed: Partial<HubSettings>): void {
  const settings = { ...hubStore.get().settings, ...changed };
  hubStore.set({ settings });
  storeText(SETTINGS_KEY, JSON.stringify(settings));
}
