import type { Project } from "@app/model/hub/project";
import { hubStore } from "@app/state/hubStore";
import { addSharedProject, projectsApi } from "../../library/shared-spaces/sharedProjects";
import { updateProject } from "../../library/store/libraryLists";
import { neededJoinCode } from "../../namesAndJoinCodes";
import { ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { joinProject } from "../projectModel";

/** Makes the person a member of the project with this code, or link. Fails with a sentence. */
export async function joinProjectByCode(text: string): Promise<Project> {
  const code = neededJoinCode(text);
  try {
    const project = await joinOnServer(code);
    addSharedProject(project);
    return project;
  } catch (error) {
    if (error instanceof ServerUnreachableError) return joinHere(code);
    throw error;
  }
}

async function joinOnServer(code: string): Promise<Project> {
  const { name, email } = hubStore.get().profile;
  const { id, status } = await projectsApi().byCode(code);
  const isIn = status === "owner" || status === "allowed";
  const mine = isIn && (await projectsApi().list()).find((project) => project.id === id);
  return mine || projectsApi().join(id, name || email);
}

async function joinHere(code: string): Promise<Project> {
  const { profile, projects } = hubStore.get();
  const project = projects.find((one) => one.code === code);
  if (!project) {
    throw new Error("The session server is not answering, and no project with that code is kept in this browser.");
  }
  return updateProject(project.id, (newest) => joinProject(newest, profile.email, profile.name, new Date()));
}
