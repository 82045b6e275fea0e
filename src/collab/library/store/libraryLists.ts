import { CLOUD_SERVICES, type CloudAccount } from "@app/model/hub/accounts";
import type { Project } from "@app/model/hub/project";
import { builtInStatusSets, type StatusSet } from "@app/model/review-statuses/statusSets";
import { hubStore } from "@app/state/hubStore";
import { isPlainObject } from "@quorvel/core/plainObject";
import { isProject } from "../../projects/projectRecords";
import { changeSharedProject } from "../shared-spaces/sharedProjectChanges";
import { dropSharedProject, isShared, projectsApi } from "../shared-spaces/sharedProjects";
import { announceChange, library, localStore } from "./opened";

/**
 * The hub's lists, which this browser keeps beside the library. Other windows change them too, so only what differs from the
 * list as it was known here is written. Elements that this version can't read stay in the list.
 */

type WithId = { readonly id: string };

/** Brings the hub's lists up to date with what is kept. */
export async function readLists(): Promise<void> {
  const [accounts, projects, sets] = await Promise.all(
    ["accounts", "projects", "statusModels"].map((key) => localStore().getKv(key)),
  );
  hubStore.set((hub) => ({
    accounts: elementsOf(accounts).filter(isAccount),
    projects: withShared(hub.projects, elementsOf(projects).filter(isProject)),
    statusModels: statusSetsIn(sets),
  }));
}

export async function saveAccounts(accounts: readonly CloudAccount[]): Promise<void> {
  const kept = await saveList("accounts", hubStore.get().accounts, accounts);
  hubStore.set({ accounts: kept.filter(isAccount) });
}

export async function saveStatusModels(sets: readonly StatusSet[]): Promise<void> {
  const kept = await saveList("statusModels", hubStore.get().statusModels, sets, builtInStatusSets);
  hubStore.set({ statusModels: statusSetsIn(kept) });
}

/** Saves what differs between the hub's list and this one. Shared projects are the session server's alone. */
export async function saveProjects(projects: readonly Project[]): Promise<void> {
  const isLocal = ({ id }: Project) => !isShared(id);
  const before = hubStore.get().projects.filter(isLocal);
  const kept = await saveList("projects", before, projects.filter(isLocal));
  hubStore.set((hub) => ({ projects: withShared(hub.projects, kept.filter(isProject)) }));
}

/**
 * Applies an operation of the project model to the newest record, which others may have changed, and saves it where the
 * project is kept. Gives the record as it is now.
 */
export async function updateProject(id: string, change: (project: Project) => Project): Promise<Project> {
  if (isShared(id)) return changeSharedProject(id, change);
  const kept = await changeStored("projects", (stored) => {
    const list = elementsOf(stored);
    const index = list.findIndex((project) => isProject(project) && project.id === id);
    return list.with(index, change(index < 0 ? missingProject() : (list[index] as Project)));
  });
  const projects = kept.filter(isProject);
  hubStore.set((hub) => ({ projects: withShared(hub.projects, projects) }));
  return projects.find((project) => project.id === id) ?? missingProject();
}

function missingProject(): never {
  throw new Error("That project is not available.");
}

/** With all its files, folders and revisions. */
export async function deleteProject(id: string): Promise<void> {
  if (isShared(id)) {
    await projectsApi().remove(id);
    dropSharedProject(id);
    return;
  }
  const { projects } = hubStore.get();
  const revisions = Object.values(projects.find((project) => project.id === id)?.revisions ?? {}).flat();
  const top = await library().siblings(id, null);
  await library().delete(top.map((item) => item.id));
  // Nothing but revisions: a record could name any file.
  await localStore().deleteBlobs(revisions.map(({ blobKey }) => blobKey).filter((key) => /@\d+$/.test(key)));
  await saveProjects(projects.filter((project) => project.id !== id));
}

async function saveList<Element extends WithId>(
  key: string,
  before: readonly Element[],
  after: readonly Element[],
  start: readonly Element[] = [],
): Promise<readonly unknown[]> {
  const known = new Map(before.map((element) => [element.id, JSON.stringify(element)]));
  const isChanged = (element: Element) => known.get(element.id) !== JSON.stringify(element);
  const changed = new Map(after.filter(isChanged).map((element) => [element.id, element]));
  const left = new Set(after.map(({ id }) => id));
  const removed = new Set(before.map(({ id }) => id).filter((id) => !left.has(id)));
  return changeStored(key, (value) => {
    const stored = elementsOf(value);
    const list = stored.length > 0 ? stored : start;
    const kept = list.filter((element) => !removed.has(idOf(element)));
    const ids = new Set(kept.map(idOf));
    const added = [...changed.values()].filter(({ id }) => !ids.has(id));
    return [...kept.map((element) => changed.get(idOf(element)) ?? element), ...added];
  });
}

async function changeStored(key: string, change: (stored: unknown) => readonly unknown[]): Promise<readonly unknown[]> {
  const changed = await localStore().changeKv(key, change);
  announceChange();
  return changed;
}

function elementsOf(stored: unknown): readonly unknown[] {
  return Array.isArray(stored) ? stored : [];
}

/** Empty for what has none. */
function idOf(element: unknown): string {
  return isPlainObject(element) && typeof element.id === "string" ? element.id : "";
}

function withShared(before: readonly Project[], local: readonly Project[]): readonly Project[] {
  return [...local.filter(({ id }) => !isShared(id)), ...before.filter(({ id }) => isShared(id))];
}

function isAccount(value: unknown): value is CloudAccount {
  return (
    isPlainObject(value) &&
    [value.id, value.label, value.connected].every((member) => typeof member === "string") &&
    CLOUD_SERVICES.some((service) => service === value.service) &&
    (value.mode === "live" || value.mode === "test")
  );
}

function statusSetsIn(stored: unknown): readonly StatusSet[] {
  const sets = elementsOf(stored).filter(isStatusSet);
  return sets.length > 0 ? sets : builtInStatusSets;
}

function isStatusSet(value: unknown): value is StatusSet {
  return (
    isPlainObject(value) &&
    typeof value.id === "string" &&
    typeof value.name === "string" &&
    Array.isArray(value.values) &&
    value.values.every((one) => typeof one === "string")
  );
}
