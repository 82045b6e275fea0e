/*
 * Decides who may do what in a project and works out the record that follows from a change to its
 * settings, members, check-outs or revisions. Rights start at `memberOf`: `can` answers for
 * permissions and `folderAccess` for folders, and the operations refuse through
 * `requirePermission` before they build anything. Nothing is kept between calls, so the caller has
 * to store the returned record and pass it to the next operation. Addresses are compared in
 * normalised form throughout. A revision needs `checkOutFile` first, and `checkInFile` ends that
 * check-out.
 */
import {
  type Checkout,
  FOLDER_ACCESS,
  type FolderAccess,
  PROJECT_PERMISSIONS,
  type Project,
  type ProjectAccess,
  type ProjectMember,
  type ProjectPermission,
  type ProjectRole,
  type Revision,
} from "@app/model/hub/project";
import { checkItemName, isEmailAddress, newJoinCode, normaliseEmail, sameName } from "../namesAndJoinCodes";

/**
 * What people can do to a project. Each operation takes the record and gives a new one, or the same one when there is
 * nothing to do. It throws a `ProjectError` when the project's rules are against it. `actor` is the e-mail address of the
 * person who acts.
 */

export const PERMISSION_LABELS: Readonly<Record<ProjectPermission, string>> = {
  addItems: "Add files and folders",
  deleteItems: "Delete",
  renameItems: "Rename",
  reviseFiles: "Check out and revise",
  createSessions: "Start sessions",
  undoCheckouts: "Undo others' check-outs",
  invite: "Invite people",
  manageMembers: "Manage members",
  managePermissions: "Manage permissions",
  saveCopy: "Download copies",
  shareItems: "Share links",
  fullControl: "Full control",
};

/** `permissions` are those that come with the role when it is given. */
export const ROLES: Readonly<
  Record<ProjectRole, { readonly label: string; readonly permissions: readonly ProjectPermission[] }>
> = {
  admin: { label: "Admin", permissions: PROJECT_PERMISSIONS },
  editor: {
    label: "Editor",
    permissions: [
      ...(["addItems", "deleteItems", "renameItems", "reviseFiles"] as const),
      ...(["createSessions", "invite", "saveCopy", "shareItems"] as const),
    ],
  },
  reviewer: { label: "Reviewer", permissions: ["reviseFiles", "createSessions", "saveCopy"] },
  viewer: { label: "Viewer", permissions: ["saveCopy"] },
};

/** What a member can be given for a folder. "inherit" stands for no entry of its own. */
export const FOLDER_ACCESS_CHOICES: readonly { readonly value: FolderAccess | "inherit"; readonly label: string }[] = [
  { value: "inherit", label: "Same as above" },
  { value: "hidden", label: "Hidden" },
  { value: "read", label: "View" },
  { value: "write", label: "View and edit" },
  { value: "full", label: "Full (edit and delete)" },
];

/**
 * Lets a caller tell the refusals apart without reading the sentence. "not-allowed" stands for a
 * lacking permission and also for a blocked person who tries to join.
 */
export type ProjectErrorCode =
  | "invalid-name"
  | "name-taken"
  | "invalid-email"
  | "not-allowed"
  | "not-member"
  | "owner"
  | "checked-out"
  | "not-checked-out";

/** The message is for the person. */
export class ProjectError extends Error {
  /**
   * Without this, the name inherited from `Error` would show up when the error is printed.
   */
  override readonly name = "ProjectError";

  constructor(
    message: string,
    readonly code: ProjectErrorCode,
  ) {
    super(message);
  }
}

/**
 * Counted after white space at the ends of the comment is gone.
 */
const MAX_COMMENT = 500;

// ---- Who may do what

export function memberOf({ members }: Project, email: string): ProjectMember | undefined {
  // Only the address asked for is normalised. The stored ones must be in that form already, which
  // `newMember` sees to; an entry added in another way with capitals would not be found.
  const address = normaliseEmail(email);
  return members.find((member) => member.email === address);
}

/** The invited are in it, too; those who were blocked are not. */
export function hasMember(project: Project, email: string): boolean {
  // Being in the project gives no rights yet: `can` and `folderAccess` still turn an invited
  // person down.
  const member = memberOf(project, email);
  return member !== undefined && member.status !== "blocked";
}

export function can(project: Project, actor: string, permission: ProjectPermission): boolean {
  const member = memberOf(project, actor);
  // Somebody from outside can do one thing in an open project, save a copy, and nothing in a
  // private one.
  if (!member) return permission === "saveCopy" && project.access === "open";
  if (member.status === "owner") return true;
  // The status counts before the list. Invited and blocked members carry the permissions of their
  // role, but these have no effect until the status is "allowed".
  return member.status === "allowed" && hasPermission(member, permission);
}

function hasPermission({ permissions }: ProjectMember, permission: ProjectPermission): boolean {
  // Full control stands for every permission, also for those that the member's list doesn't name.
  return permissions.includes("fullControl") || permissions.includes(permission);
}

/**
 * Has to come before the new record is built. It returns quietly or throws, so a refused operation
 * leaves no half-made change.
 */
function requirePermission(project: Project, actor: string, permission: ProjectPermission): void {
  if (can(project, actor, permission)) return;
  throw new ProjectError("You do not have permission to do that in this project.", "not-allowed");
}

/** `folderChain` are the ids of the folders from the top of the project down to the one that is asked for. */
export function folderAccess(project: Project, actor: string, folderChain: readonly string[]): FolderAccess {
  const member = memberOf(project, actor);
  if (!member) return project.access === "open" ? "read" : "hidden";
  if (member.status === "owner") return "full";
  // Covers the invited and the blocked. They see nothing even in an open project, where somebody
  // without an entry could read.
  if (member.status !== "allowed") return "hidden";
  if (hasPermission(member, "fullControl")) return "full";
  const { folders = {} } = member;
  // The search runs from the folder itself upwards. With entries { a: "hidden", c: "full" }, the
  // chain a, b gives "hidden" and a, b, c gives "full", so a lower folder can have more access
  // than the one above. `Object.hasOwn` keeps an id such as "constructor" from matching an
  // inherited property.
  const nearest = folderChain.findLast((id) => Object.hasOwn(folders, id));
  return nearest === undefined ? project.defaultAccess : folders[nearest]!;
}

export function satisfies(level: FolderAccess, needed: FolderAccess): boolean {
  // Rests on `FOLDER_ACCESS` being ordered from the least access to the most. A level that isn't
  // in the list gets -1 and so ranks below all that are.
  return FOLDER_ACCESS.indexOf(level) >= FOLDER_ACCESS.indexOf(needed);
}

// ---- The project itself

export interface NewProject {
  readonly id: string;
  readonly name: string;
  readonly owner: { readonly email: string; readonly name: string };
  readonly now: Date;
  /**
   * Names that the new one must differ from, apart from upper and lower case.
   */
  readonly existingNames: readonly string[];
  /**
   * Join codes in use. `newJoinCode` draws again when it hits one of them.
   */
  readonly takenCodes: readonly string[];
  /** A whole number from 0 to `count` - 1. */
  readonly random?: (count: number) => number;
}

export function createProject({ id, name, owner, now, existingNames, takenCodes, random }: NewProject): Project {
  const checked = checkedName(name, existingNames);
  if (!isEmailAddress(owner.email)) {
    throw new ProjectError("The owner needs a valid e-mail address.", "invalid-email");
  }
  const created = now.toISOString();
  // The status is what makes the owner: `can` and `folderAccess` look at it before any permission.
  // The admin role only fills the other fields.
  const member: ProjectMember = { ...newMember(owner.email, owner.name, "admin", created), status: "owner" };
  return {
    id,
    code: newJoinCode(new Set(takenCodes), random),
    name: checked,
    created,
    owner: member.email,
    access: "private",
    defaultAccess: "write",
    members: [member],
    checkouts: {},
    revisions: {},
  };
}

/**
 * Gives the name without white space at its ends, and callers must store that one instead of the
 * typed text. " Mill Lane " becomes "Mill Lane", and "mill lane" would then clash with it.
 */
function checkedName(text: string, existing: readonly string[]): string {
  const { ok, name, message } = checkItemName(text);
  if (!ok) throw new ProjectError(message, "invalid-name");
  if (existing.some((other) => sameName(other, name))) {
    throw new ProjectError("You already have a project with that name.", "name-taken");
  }
  return name;
}

/**
 * Everybody starts as "invited"; callers who want another status set it over the result.
 * `permissions` is the very array of the `ROLES` table, so a change must put a new list in its
 * place and never alter this one, or the role would change for others as well.
 */
function newMember(email: string, name: string, role: ProjectRole, invited: string): ProjectMember {
  const { permissions } = ROLES[role];
  return { email: normaliseEmail(email), name, status: "invited", role, permissions, invited };
}

export function renameProject(
  project: Project,
  actor: string,
  newName: string,
  existingNames: readonly string[],
): Project {
  requirePermission(project, actor, "fullControl");
  // The project's own name is taken out first. Otherwise "Mill Lane" could not become "MILL LANE",
  // as the two count as the same name.
  const others = existingNames.filter((name) => !sameName(name, project.name));
  return { ...project, name: checkedName(newName, others) };
}

/**
 * Changes nothing but the access: people who joined while the project was open stay members when
 * it becomes private.
 */
export function setProjectAccess(project: Project, actor: string, access: ProjectAccess): Project {
  requirePermission(project, actor, "managePermissions");
  return { ...project, access };
}

// ---- Its members

/** `added` are the addresses that weren't in the project yet. One bad address, and nobody is invited. */
export function inviteMembers(
  project: Project,
  actor: string,
  emails: readonly string[],
  role: ProjectRole,
  now: Date,
): { readonly project: Project; readonly added: readonly string[] } {
  requirePermission(project, actor, "invite");
  const bad = emails.find((email) => !isEmailAddress(email));
  if (bad !== undefined) throw new ProjectError(`"${bad}" is not an e-mail address.`, "invalid-email");
  // Normalising comes before the `Set`, so two spellings of one address count once. Whoever has an
  // entry is skipped whatever the status, so a new invitation doesn't lift a block or change a
  // role.
  const added = [...new Set(emails.map(normaliseEmail))].filter((email) => !memberOf(project, email));
  const invited = added.map((email) => newMember(email, email.slice(0, email.indexOf("@")), role, now.toISOString()));
  return { project: { ...project, members: [...project.members, ...invited] }, added };
}

export function joinProject(project: Project, email: string, displayName: string, now: Date): Project {
  const member = memberOf(project, email);
  // Comes before the look at the project's access, so an open project doesn't let a blocked person
  // in again.
  if (member?.status === "blocked") throw new ProjectError("You have been removed from this project.", "not-allowed");
  if (member?.status === "invited") {
    return withMember(project, { ...member, status: "allowed", name: displayName || member.name });
  }
  // The owner and those who have joined already. Their role and name stay as they are.
  if (member) return project;
  if (project.access !== "open") {
    throw new ProjectError("This project is private. Ask its owner to invite you.", "not-member");
  }
  // Nobody invited this person, so they get the smallest role, viewer, but need no further step to
  // be "allowed".
  const joined: ProjectMember = { ...newMember(email, displayName, "viewer", now.toISOString()), status: "allowed" };
  return { ...project, members: [...project.members, joined] };
}

/**
 * Finds the entry by its address, so `changed` must keep the address it had. The order of the
 * members stays the same.
 */
function withMember(project: Project, changed: ProjectMember): Project {
  const members = project.members.map((member) => (member.email === changed.email ? changed : member));
  return { ...project, members };
}

function requireMember(project: Project, email: string): ProjectMember {
  const member = memberOf(project, email);
  if (!member) throw new ProjectError("That person is not in this project.", "not-member");
  return member;
}

/**
 * Keeps the owner's entry from being given another role, blocked or removed, whoever acts. The
 * caller brings the sentence that fits its operation.
 */
function requireOther(project: Project, email: string, ownerMessage: string): ProjectMember {
  const member = requireMember(project, email);
  if (member.status === "owner") throw new ProjectError(ownerMessage, "owner");
  return member;
}

const OWNER_HAS_ALL = "The owner always has full control.";

export function setMemberRole(project: Project, actor: string, email: string, role: ProjectRole): Project {
  requirePermission(project, actor, "managePermissions");
  const member = requireOther(project, email, OWNER_HAS_ALL);
  // The role's list replaces the member's own, so permissions that were switched one by one are
  // lost.
  return withMember(project, { ...member, role, permissions: ROLES[role].permissions });
}

export function setMemberPermissions(
  project: Project,
  actor: string,
  email: string,
  permission: ProjectPermission,
  on: boolean,
): Project {
  requirePermission(project, actor, "managePermissions");
  const member = requireOther(project, email, OWNER_HAS_ALL);
  // Goes through the full list instead of the member's, which keeps the fixed order and avoids
  // duplicates. A reviewer given "addItems" gets it in front of "reviseFiles". The role stays, so
  // it no longer tells exactly what the member may do.
  const known = PROJECT_PERMISSIONS.filter((one) => (one === permission ? on : member.permissions.includes(one)));
  const newer = member.permissions.filter((one) => !PROJECT_PERMISSIONS.includes(one)); // another version gave them
  return withMember(project, { ...member, permissions: [...known, ...newer] });
}

/** Without a level the folder has the one of the folder above again. */
export function setFolderAccess(
  project: Project,
  actor: string,
  email: string,
  folderId: string,
  level: FolderAccess | null,
): Project {
  requirePermission(project, actor, "managePermissions");
  const member = requireMember(project, email);
  // Takes the old entry out in any case. With null no key is left behind, which matters because
  // `folderAccess` goes by whether the key exists. Entries don't limit a member with full control,
  // who is answered before they are read.
  const { [folderId]: _, ...others } = member.folders ?? {};
  return withMember(project, { ...member, folders: level ? { ...others, [folderId]: level } : others });
}

export function blockMember(project: Project, actor: string, email: string, blocked: boolean): Project {
  requirePermission(project, actor, "manageMembers");
  const member = requireOther(project, email, "The owner cannot be blocked.");
  const changed = withMember(project, { ...member, status: blocked ? "blocked" : "allowed" });
  // The entry stays in the project with its role and permissions, and that is what makes
  // `joinProject` refuse the person. The files they held become free and are not given back when
  // the block is lifted.
  return blocked ? withoutCheckoutsOf(changed, member) : changed;
}

/** The person leaves, or a member is removed. */
export function leaveProject(project: Project, actor: string, email: string): Project {
  const member = memberOf(project, email);
  // Somebody who isn't in the project is already gone, so no permission is asked for.
  if (!member) return project;
  // Leaving by oneself needs no permission, removing somebody else does.
  if (member.email !== normaliseEmail(actor)) requirePermission(project, actor, "manageMembers");
  requireOther(project, email, "The owner cannot leave their own project.");
  // Comparing objects is enough, as `member` was found in this same array. Unlike a block, this
  // leaves no entry, so the person can join an open project again.
  const members = project.members.filter((other) => other !== member);
  return withoutCheckoutsOf({ ...project, members }, member);
}

/**
 * Frees the files of somebody who is out, who could otherwise keep them from everybody else. Their
 * revisions stay in the history.
 */
function withoutCheckoutsOf(project: Project, { email }: ProjectMember): Project {
  const left = Object.entries(project.checkouts).filter(([, { by }]) => by !== email);
  return { ...project, checkouts: Object.fromEntries(left) };
}

/** Whom the owner of a live session can give a new sender key. */
export function sessionInvitees(
  ownerId: string,
  myEmail: string,
  profileEmail: string,
  members: readonly { readonly id: string; readonly status: string }[],
): { readonly allowed: boolean; readonly emails: readonly string[] } {
  const me = normaliseEmail(myEmail);
  // The typed-in address, the one of the profile and the session's owner must all be the same. The
  // test for an empty text is needed because three empty ones would be equal, too.
  const allowed = me !== "" && normaliseEmail(profileEmail) === me && normaliseEmail(ownerId) === me;
  if (!allowed) return { allowed, emails: [] };
  const invited = members.filter(({ status }) => status === "invited" || status === "allowed").map(({ id }) => id);
  // Ids without an "@", such as "guest 4", are no addresses and drop out, as does the owner. An id
  // that is listed twice is given once.
  return { allowed, emails: [...new Set(invited)].filter((id) => id.includes("@") && normaliseEmail(id) !== me) };
}

// ---- Its files

export function checkoutOf({ checkouts }: Project, fileId: string): Checkout | null {
  // An id that equals an inherited property name must give null, not that property.
  return Object.hasOwn(checkouts, fileId) ? checkouts[fileId]! : null;
}

export function checkOutFile(project: Project, actor: string, fileId: string, now: Date): Project {
  requirePermission(project, actor, "reviseFiles");
  const by = normaliseEmail(actor);
  const held = checkoutOf(project, fileId);
  // A second check-out by the holder changes nothing, so `since` keeps the time of the first.
  if (held?.by === by) return project;
  // The first ten characters of the ISO time are the day in UTC: "2026-05-04T10:00:00.000Z" gives
  // "2026-05-04".
  if (held) throw new ProjectError(`Checked out by ${held.by} since ${held.since.slice(0, 10)}.`, "checked-out");
  return { ...project, checkouts: { ...project.checkouts, [fileId]: { by, since: now.toISOString() } } };
}

/**
 * What the caller brings for a check-in. The number, author and date are filled in by
 * `checkInFile`.
 */
export type StoredRevision = Pick<Revision, "comment" | "blobKey" | "size">;
/** The file as it was first uploaded. */
export type FirstUpload = Pick<Revision, "author" | "date" | "blobKey" | "size">;

/** A file without revisions gets its first upload as the first one, where that is given. */
export function checkInFile(
  project: Project,
  actor: string,
  fileId: string,
  { comment, blobKey, size }: StoredRevision,
  now: Date,
  firstUpload?: FirstUpload | null,
): Project {
  const author = normaliseEmail(actor);
  // For a file that nobody holds the left side is undefined, which equals no address, so this
  // refuses that case along with a file held by somebody else.
  if (checkoutOf(project, fileId)?.by !== author) {
    throw new ProjectError("Check the file out before checking it in.", "not-checked-out");
  }
  const stored = revisionsOf(project, fileId);
  // The upload counts only while nothing is stored. Given again at a later check-in, it is ignored
  // and can't appear twice.
  const isFirst = stored.length === 0 && firstUpload;
  const before: readonly Revision[] = isFirst ? [{ number: 1, comment: "Uploaded", ...firstUpload }] : stored;
  // The number follows from the length, so revisions must stay complete and in order. The first
  // check-in is number 2 when the upload was put before it, else number 1.
  const revision: Revision = {
    number: before.length + 1,
    author,
    date: now.toISOString(),
    comment: comment.trim().slice(0, MAX_COMMENT),
    blobKey,
    size,
  };
  // The new revision and the end of the check-out go into one record, so no state exists with only
  // one of them.
  return withoutCheckout({ ...project, revisions: { ...project.revisions, [fileId]: [...before, revision] } }, fileId);
}

export function undoCheckout(project: Project, actor: string, fileId: string): Project {
  const held = checkoutOf(project, fileId);
  if (!held) return project;
  // The holder can always give up their own check-out; for that of another the permission is
  // needed.
  if (held.by !== normaliseEmail(actor)) requirePermission(project, actor, "undoCheckouts");
  return withoutCheckout(project, fileId);
}

function withoutCheckout(project: Project, fileId: string): Project {
  // Copies all entries but this one into a new object, so the record that was passed in stays
  // unchanged.
  const { [fileId]: _, ...checkouts } = project.checkouts;
  return { ...project, checkouts };
}

function revisionsOf({ revisions }: Project, fileId: string): readonly Revision[] {
  return Object.hasOwn(revisions, fileId) ? revisions[fileId]! : [];
}

/** The newest, which is the current one, first. */
export function revisionHistory(
  project: Project,
  fileId: string,
): readonly (Revision & { readonly current: boolean })[] {
  // `toReversed` makes a copy. The stored list has to stay oldest first, because `checkInFile`
  // appends to it and numbers by its length.
  return revisionsOf(project, fileId)
    .toReversed()
    .map((revision, index) => ({ ...revision, current: index === 0 }));
}

/** `appAddress` is the address of the page, which may name a drawing of its own; `kind` tells what is joined. */
export function joinLink(appAddress: string, kind: "project" | "session", code: string): string {
  return `${appAddress.replace(/[?#].*$/s, "").replace(/\/$/, "")}/#/join/${kind}/${code}`;
}
