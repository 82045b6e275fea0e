/*
 * Holds the dialogs that create, join, rename and delete a project. Creating and joining end by
 * navigating to the project that came out. Creating tries the session server first and falls back
 * to a project in this browser. Renaming and deleting follow the project in the hub store and
 * render nothing once it is gone; their changes run through the library's list functions.
 */
import type { Project } from "@app/model/hub/project";
import { shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { hubStore, navigateHub, useHubStore } from "@app/state/hubStore";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { ConfirmDialog, PromptDialog } from "../../hub/shared/prompts";
import { addSharedProject, isShared, projectsApi } from "../../library/shared-spaces/sharedProjects";
import { deleteProject, saveProjects, updateProject } from "../../library/store/libraryLists";
import { itemNameProblem } from "../../namesAndJoinCodes";
import { ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { createProject, renameProject } from "../projectModel";
import { joinProjectByCode } from "./joinProjectByCode";

const open = ({ id }: Project) => navigateHub({ view: "project", project: id });

/** A project that is gone closes its dialogs. */
export function useProject(id: string): Project | undefined {
  return useHubStore(({ projects }) => projects.find((project) => project.id === id));
}

export function NewProjectDialog() {
  return (
    <PromptDialog
      title="New project"
      label="Project name"
      hint="For example a job number and site name"
      action="Create"
      problemOf={itemNameProblem}
      onDone={async (name) => open(await newProject(name))}
    />
  );
}

/** On the session server; while that doesn't answer, in this browser. */
async function newProject(name: string): Promise<Project> {
  const { profile, projects } = hubStore.get();
  try {
    const project = await projectsApi().create(name, profile.name);
    // The server's project has to be in the local lists before `open` navigates to its id, because
    // views find projects by id in the hub store.
    addSharedProject(project);
    return project;
  } catch (error) {
    // Any other error, such as a refusal, reaches the dialog; falling back then would make a local
    // project that the server had just turned down.
    if (!(error instanceof ServerUnreachableError)) throw error;
  }
  // Here no server assigns the id or knows which names and codes are in use, so all of them come
  // from this browser.
  const project = createProject({
    id: newId(),
    name,
    owner: profile,
    now: new Date(),
    existingNames: projects.map((one) => one.name),
    takenCodes: projects.map(({ code }) => code),
  });
  await saveProjects([...projects, project]);
  showToast("The session server is not answering, so this project is kept in this browser only.", "error");
  return project;
}

/** `arg` is the code that a link brought along. */
export function JoinProjectDialog({ arg }: { readonly arg: string | null }) {
  return (
    <PromptDialog
      title="Join a project"
      label="Project code"
      hint="123-456-789"
      action="Join"
      initial={arg ?? ""}
      onDone={async (text) => open(await joinProjectByCode(text))}
    />
  );
}

export function RenameProjectDialog({ arg: id }: { readonly arg: string }) {
  const project = useProject(id);
  if (!project) return null;
  const rename = (name: string) => {
    // Read when the person confirms rather than at rendering, so names that were added while the
    // dialog stood open count too.
    const { profile, projects } = hubStore.get();
    // The project's own name is left out, or it would count as taken by itself.
    const names = projects.filter((one) => one.id !== id).map((one) => one.name);
    return updateProject(id, (newest) => renameProject(newest, profile.email, name, names));
  };
  return (
    <PromptDialog
      title="Rename project"
      label="Project name"
      action="Rename"
      initial={project.name}
      problemOf={itemNameProblem}
      onDone={rename}
    />
  );
}

export function DeleteProjectDialog({ arg: id }: { readonly arg: string }) {
  const project = useProject(id);
  if (!project) return null;
  const remove = async () => {
    // Awaited first: when deleting fails, the person stays where they are and no success is told.
    await deleteProject(id);
    navigateHub({ view: "projects" });
    // `project` is the one from the rendering that made this function, so its name is still at
    // hand after the deletion.
    showToast(`Deleted ${shortenName(project.name)}.`);
  };
  return (
    <ConfirmDialog
      title={`Delete ${shortenName(project.name)}?`}
      text={`Its files, folders, revisions and member list are deleted ${isShared(id) ? "for everyone in it" : "from this browser"}. This cannot be undone.`}
      action="Delete project"
      onDone={remove}
    />
  );
}
