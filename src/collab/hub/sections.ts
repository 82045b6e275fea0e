/*
 * Keeps the fixed list of sections in the home area, narrows it to those that can be offered now,
 * and maps a route to the section it belongs to.
 */
import type { HubRoute } from "@app/model/hub/routes";
import type { IconName } from "@app/model/tool-registry/icons";
import { reachesServers } from "@app/state/reachesServers";

export type HubSectionView = "home" | "documents" | "projects" | "sessions" | "accounts" | "settings";

interface HubSectionInfo {
  readonly view: HubSectionView;
  readonly label: string;
  readonly icon: IconName;
  readonly needsServers?: true;
}

const SECTIONS: readonly HubSectionInfo[] = [
  { view: "home", label: "Home", icon: "home" },
  { view: "documents", label: "My documents", icon: "file" },
  { view: "projects", label: "Projects", icon: "portfolio" },
  { view: "sessions", label: "Sessions", icon: "people", needsServers: true },
  { view: "accounts", label: "Accounts", icon: "cloud", needsServers: true },
  { view: "settings", label: "Settings", icon: "settings" },
];

/** The sections of the home area, for its own navigation and for the menus. */
export function hubSections(): readonly HubSectionInfo[] {
  // Asked anew at each call, so a caller that keeps the result won't notice a change. Without
  // servers four of the six remain.
  return SECTIONS.filter(({ needsServers }) => !needsServers || reachesServers());
}

/**
 * Routes without a section of their own count to a near one: "join" gives "home", while
 * "documents" gives itself.
 */
export function sectionOf({ view }: HubRoute): HubSectionView {
  if (view === "project") return "projects";
  if (view === "account") return "accounts";
  return view === "viewer" || view === "join" ? "home" : view;
}
