import { builtInStatusSets, type StatusSet } from "../review-statuses/statusSets";
import { readStoredRecord } from "../storedJson";
import type { CloudAccount, DrawingOrigin, ServiceSettings } from "./accounts";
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

export interface HubProfile {
  readonly name: string;
  readonly email: string;
}

export interface HubSettings {
  /** Offers test services where accounts aren't set up. */
  readonly testServices: boolean;
  /** The address of the live sessions' server. */
  readonly sessionServer: string;
}

export const PROFILE_KEY = "quorvel-hub.profile";
export const SETTINGS_KEY = "quorvel-hub.settings";
export const DEFAULT_SESSION_SERVER = "http://127.0.0.1:5190";

/** The state when the page starts, at the address with this fragment. */
export function initialHubState(fragment: string, author: string, storage: Pick<Storage, "getItem"> | null): HubState {
  return {
    route: parseRoute(fragment),
    ready: false,
    memoryOnly: false,
    profile: readStoredRecord(storage, PROFILE_KEY, { name: author, email: "" }),
    settings: readStoredRecord(storage, SETTINGS_KEY, { testServices: true, sessionServer: DEFAULT_SESSION_SERVER }),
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
