import type { Project } from "@app/model/hub/project";
import { keptFlag } from "@app/model/keptSetting";
import { hubStore } from "@app/state/hubStore";
import { ServerRefusalError } from "../../server-sign-in/serverRequests";
import { currentSignIn } from "../../server-sign-in/signIns";
import { adoptSiteServer } from "../../siteServer";
import { ProjectsApi } from "./ProjectsApi";

const hasSeenSome = keptFlag("quorvel-hub.shared-seen");

/** Their ids, as the session server told them in this visit. */
const shared = new Set<string>();

/** Of the list of projects. An answer counts only while nothing newer is known: somebody may have signed out meanwhile. */
let latestRequest: symbol | null = null;

/** The project lies on the session server, not in this browser. */
export function isShared(projectId: string): boolean {
  return shared.has(projectId);
}

export function sharedProjectIds(): Iterable<string> {
  return shared;
}

/** For the person that the settings name now, and their server. */
export function projectsApi(server = hubStore.get().settings.sessionServer): ProjectsApi {
  return new ProjectsApi(server, hubStore.get().profile.email);
}

export function addSharedProject(project: Project): void {
  latestRequest = null;
  shared.add(project.id);
  hasSeenSome.set(true);
  hubStore.set(({ projects }) => {
    const isKnown = projects.some(({ id }) => id === project.id);
    const replaced = projects.map((one) => (one.id === project.id ? project : one));
    return { projects: isKnown ? replaced : [...projects, project] };
  });
}

export function dropSharedProject(projectId: string): void {
  latestRequest = null;
  shared.delete(projectId);
  hubStore.set(({ projects }) => ({ projects: projects.filter(({ id }) => id !== projectId) }));
}

/** Fetches the shared projects for the hub. False when that failed, and then nothing changed. */
export async function refreshSharedProjects(): Promise<boolean> {
  const request = Symbol();
  latestRequest = request;
  await adoptSiteServer(); // at start-up it may not be known yet
  const { settings, profile } = hubStore.get();
  if (!profile.email && !settings.sessionServer) return false;
  let answered: readonly Project[];
  try {
    answered = await projectsApi().list();
  } catch (error) {
    if (!(error instanceof ServerRefusalError) || error.status !== 401) return false;
    answered = []; // somebody has signed out: who comes next sees none of theirs
  }
  if (latestRequest !== request) return false;
  const before = new Set(shared);
  shared.clear();
  for (const { id } of answered) shared.add(id);
  hubStore.set(({ projects }) => ({
    projects: [...projects.filter(({ id }) => !before.has(id) && !shared.has(id)), ...answered],
  }));
  if (answered.length > 0) hasSeenSome.set(true);
  return true;
}

/** Whether there may be shared projects: it spares others a request to a server that they don't have. */
export function mayHaveSharedProjects(): boolean {
  return currentSignIn(hubStore.get().settings.sessionServer) !== null || hasSeenSome.get();
}
