import { isPlainObject } from "@quorvel/core/plainObject";
import { keptSetting, overDefaults } from "../keptSetting";
import { builtInStatusSets, type StatusSet } from "../review-statuses/statusSets";
import type { CloudAccount, DrawingOrigin, ServiceSettings } from "./accounts";
import { type HubProfile, keptProfile } from "./person";
import type { Project } from "./project";
import { type HubRoute, parseRoute } from "./routes";

/** What the hub, the page's home area, shows. */
export interface HubState {
  readonly route: HubRoute;
  /** The library has opened. */
  readonly ready: boolean;
  /** The browser refused lasting storage. */
  readonly memoryOnly: boolean;
  readonly profile: HubProfile;
  readonly settings: HubSettings;
  /** The status sets that markups can have values of. */
  readonly statusModels: readonly StatusSet[];
  readonly accounts: readonly CloudAccount[];
  /** Those of the session server and those kept in this browser. */
  readonly projects: readonly Project[];
  readonly config: ServiceSettings;
  /** What the drawing in front was opened from. */
  readonly open: DrawingOrigin | null;
  /** Grows when the library changes, so that its views read it again. */
  readonly version: number;
  readonly dialog: { readonly id: string; readonly arg: unknown } | null;
  readonly sessionPanel: boolean;
}

export interface HubSettings {
  /** Offers test services where accounts aren't set up. */
  readonly testServices: boolean;
  /** The address of the live sessions' server. */
  readonly sessionServer: string;
}

export const DEFAULT_SESSION_SERVER = "http://127.0.0.1:5190";

const readSettings = overDefaults<HubSettings>({ testServices: true, sessionServer: DEFAULT_SESSION_SERVER });

/** What the person chose of them. The rest may be another tomorrow. */
export const keptHubSettings = keptSetting("quorvel-hub.settings", (stored): object =>
  isPlainObject(stored) ? stored : {},
);

/** The state when the page starts, at the address with this fragment. */
export function initialHubState(fragment: string): HubState {
  return {
    route: parseRoute(fragment),
    ready: false,
    memoryOnly: false,
    profile: keptProfile.get(),
    settings: readSettings(keptHubSettings.get()),
    statusModels: builtInStatusSets,
    accounts: [],
    projects: [],
    config: {},
    open: null,
    version: 0,
    dialog: null,
    sessionPanel: false,
  };
}
