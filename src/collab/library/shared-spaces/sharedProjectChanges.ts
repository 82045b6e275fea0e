import { PROJECT_PERMISSIONS, type Project, type ProjectMember } from "@app/model/hub/project";
import { isPlainObject } from "@quorvel/core/plainObject";
import { oneAtATime } from "../../oneAtATime";
import { addSharedProject, projectsApi } from "./sharedProjects";

/**
 * A server stores a project's record whole: of two people who change it at the same moment, the later one replaces what the
 * other did, and neither hears of it. So each page looks once more after so many milliseconds, and does again what is gone. By
 * then nobody stores a record any more that they read before, and hardly anybody has undone by hand what they just saw.
 */
const LOOK_AGAIN_MS = 2000;

/** A record as it would be without what this page did, and with it. */
interface OwnChange {
  readonly before: Project;
  readonly after: Project;
}

/** By the project's id, those that this page has yet to look for. */
const unsure = new Map<string, OwnChange>();

/** Applies an operation to the newest record, and gives the one that the server keeps now. */
export function changeSharedProject(id: string, change: (newest: Project) => Project): Promise<Project> {
  return oneAtATime(`project ${id}`, async () => {
    const told = (await projectsApi().list()).find((project) => project.id === id);
    if (!told) throw new Error("That project is not available.");
    addSharedProject(told); // whoever is refused a change sees why
    const known = unsure.get(id);
    const own = known?.after.created === told.created ? known : null; // another server can have a project of that id
    const newest = own ? withChange(told, own) : told;
    const after = change(newest);
    if (after === told) return told;
    const stored = await projectsApi().put(after);
    addSharedProject(stored);
    const before = own ? withChange(newest, { before: own.after, after: own.before }) : newest;
    lookAgain({ before, after });
    return stored;
  });
}

function lookAgain(own: OwnChange): void {
  const { id } = own.after;
  unsure.set(id, own);
  setTimeout(async () => {
    if (unsure.get(id) !== own) return; // something was done since, which is looked for in its turn
    await changeSharedProject(id, (newest) => newest).catch((error) => {
      console.warn("A project's last change could not be looked for:", error);
    });
    if (unsure.get(id) === own) unsure.delete(id);
  }, LOOK_AGAIN_MS);
}

/** Does the change again where the record is as it was before; what others have done since stays. */
function withChange(project: Project, { before, after }: OwnChange): Project {
  const current = withoutMembers(project, { before, after });
  const parts = partsOf(current);
  const changed = withDifference(parts, partsOf(before), partsOf(after));
  return changed === parts ? current : projectOf(changed as ReturnType<typeof partsOf>);
}

/** Whoever was removed is out, whatever others did to their rights, unless they were invited anew. */
function withoutMembers(project: Project, { before, after }: OwnChange): Project {
  const removed = before.members.filter(({ email }) => !after.members.some((member) => member.email === email));
  const isOut = ({ email, invited }: ProjectMember) =>
    removed.some((member) => member.email === email && member.invited === invited);
  return project.members.some(isOut)
    ? { ...project, members: project.members.filter((member) => !isOut(member)) }
    : project;
}

function withDifference(now: unknown, before: unknown, after: unknown): unknown {
  if (!isPlainObject(now) || !isPlainObject(before) || !isPlainObject(after)) {
    const isAsBefore = JSON.stringify(now) === JSON.stringify(before);
    return isAsBefore && JSON.stringify(after) !== JSON.stringify(before) ? after : now;
  }
  const keys = [...new Set([...Object.keys(now), ...Object.keys(after)])];
  const entries = keys.map((key) => [key, withDifference(now[key], before[key], after[key])] as const);
  const isChanged = entries.some(([key, value]) => value !== now[key]);
  return isChanged ? Object.fromEntries(entries.filter(([, value]) => value !== undefined)) : now;
}

/** With its lists by what their elements are called: two people can change different ones. */
function partsOf(project: Project) {
  const members = project.members.map(({ permissions, ...member }) => {
    return [
      member.email,
      { ...member, permissions: Object.fromEntries(permissions.map((one) => [one, true])) },
    ] as const;
  });
  return { ...project, members: Object.fromEntries(members) };
}

function projectOf({ members, ...project }: ReturnType<typeof partsOf>): Project {
  return {
    ...project,
    members: Object.values(members).map(({ permissions, ...member }) => {
      const known = PROJECT_PERMISSIONS.filter((one) => permissions[one]);
      const newer = Object.keys(permissions).filter((one) => !PROJECT_PERMISSIONS.some((other) => other === one));
      return { ...member, permissions: [...known, ...newer] as typeof known };
    }),
  };
}
