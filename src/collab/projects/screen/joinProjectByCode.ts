/*
 * Resolves a typed code or link to a project and makes the person a member of it. The session
 * server is asked first, and what it returns is added to the shared projects. Only when it is
 * unreachable does the search turn to the projects in this browser; a refusal goes on to the
 * caller.
 */
import type { Project } from "@app/model/hub/project";
import { hubStore } from "@app/state/hubStore";
import { reachesServers } from "@app/state/reachesServers";
import { askAsInvited } from "../../invitations";
import type { ProjectsApi } from "../../library/shared-spaces/ProjectsApi";
import { addSharedProject, projectsApi } from "../../library/shared-spaces/sharedProjects";
import { updateProject } from "../../library/store/libraryLists";
import { neededJoinCode } from "../../namesAndJoinCodes";
import { ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { joinProject } from "../projectModel";

const NOT_ANSWERING = "The session server is not answering, and no project with that code is kept in this browser.";
const ONLY_LOCAL = "No project with that code is kept in this app. Shared projects open in a web browser.";

/** Makes the person a member of the project with this code, or link. Fails with a sentence. */
export async function joinProjectByCode(text: string): Promise<Project> {
  const code = neededJoinCode(text);
  try {
    // The callback builds its API for the server it is handed, so that lookup, list and join all
    // go to the same one.
    const project = await askAsInvited((server) => joinOnServer(projectsApi(server), code));
    addSharedProject(project);
    return project;
  } catch (error) {
    if (error instanceof ServerUnreachableError) return joinHere(code);
    throw error;
  }
}

async function joinOnServer(api: ProjectsApi, code: string): Promise<Project> {
  const { name, email } = hubStore.get().profile;
  const { id, status } = await api.byCode(code);
  const isIn = status === "owner" || status === "allowed";
  // Somebody who is in already gets the listed project without a second join; if the list lacks
  // it, `mine` is undefined and the join follows.
  const mine = isIn && (await api.list()).find((project) => project.id === id);
  return mine || api.join(id, name || email);
}

async function joinHere(code: string): Promise<Project> {
  const { profile, projects } = hubStore.get();
  const project = projects.find((one) => one.code === code);
  if (!project) throw new Error(reachesServers() ? NOT_ANSWERING : ONLY_LOCAL);
  // The change is applied to the newest record that `updateProject` hands over, not to the one
  // found above.
  return updateProject(project.id, (newest) => joinProject(newest, profile.email, profile.name, new Date()));
}
