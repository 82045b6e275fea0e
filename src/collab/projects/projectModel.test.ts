/*
 * Runs whole stories through the project model: a project is created, people are invited and join,
 * and then rights, folders, check-outs and revisions are tested on the result. Each step works on
 * the record that the step before returned. Checks with `toBe` demand the very same object, which
 * is how the model shows that nothing had to change.
 */
import type { Project, ProjectPermission } from "@app/model/hub/project";
import { PROJECT_PERMISSIONS } from "@app/model/hub/project";
import { expect, test } from "vitest";
import {
  blockMember,
  can,
  checkInFile,
  checkOutFile,
  createProject,
  folderAccess,
  inviteMembers,
  joinLink,
  joinProject,
  leaveProject,
  renameProject,
  revisionHistory,
  sessionInvitees,
  setFolderAccess,
  setMemberPermissions,
  setMemberRole,
  setProjectAccess,
  undoCheckout,
} from "./projectModel";

const NOW = new Date("2026-05-04T10:00:00Z");
const ANN = "ann@site.example";
const BOB = "bob@site.example";

/**
 * The white space and capitals in the owner's address and the name are there on purpose: the first
 * test expects both to be tidied.
 */
function site(): Project {
  const owner = { email: " Ann@Site.Example ", name: "Ann" };
  return createProject({ id: "p1", name: " Mill Lane ", owner, now: NOW, existingNames: [], takenCodes: [] });
}

/**
 * BOB has joined here, so his role counts. He is `members[1]`, because new members are put after
 * the owner.
 */
function withBob(role: Parameters<typeof inviteMembers>[3] = "reviewer"): Project {
  return joinProject(inviteMembers(site(), ANN, [BOB], role, NOW).project, BOB, "Bob", NOW);
}

/**
 * The answer follows the order of `PROJECT_PERMISSIONS`, whatever order the member's own list has.
 */
const allowed = (project: Project, email: string): ProjectPermission[] =>
  PROJECT_PERMISSIONS.filter((permission) => can(project, email, permission));

test("a new project is private and its owner's, however they write their address", () => {
  const project = site();
  expect(project).toMatchObject({ name: "Mill Lane", owner: ANN, access: "private", defaultAccess: "write" });
  expect([allowed(project, "ANN@site.example "), allowed(project, BOB)]).toEqual([[...PROJECT_PERMISSIONS], []]);
  expect(folderAccess(project, BOB, [])).toBe("hidden");
  const open = setProjectAccess(project, ANN, "open");
  expect([allowed(open, BOB), folderAccess(open, BOB, ["f"])]).toEqual([["saveCopy"], "read"]);
});

test("names are unique among a person's projects, and a project can change the case of its own", () => {
  const again = { id: "p2", owner: { email: ANN, name: "" }, now: NOW, takenCodes: [] };
  expect(() => createProject({ ...again, name: "mill lane", existingNames: ["Mill Lane"] })).toThrow("already have");
  expect(() => createProject({ ...again, name: "a/b", existingNames: [] })).toThrow("Names cannot contain");
  // The list still holds the project's present name, as a caller's full list would. It must not
  // clash with itself.
  expect(renameProject(site(), ANN, "MILL LANE", ["Mill Lane", "Other"]).name).toBe("MILL LANE");
  expect(() => renameProject(site(), ANN, "other", ["Mill Lane", "Other"])).toThrow("already have");
  expect(() => renameProject(withBob("editor"), BOB, "x", [])).toThrow("You do not have permission");
});

test("one bad address invites nobody, and who is invited can do nothing before they join", () => {
  expect(() => inviteMembers(site(), ANN, [BOB, "no address"], "editor", NOW)).toThrow('"no address" is not an e-mail');
  // Three addresses add one person: both spellings of BOB are the same, and ANN is in the project
  // already.
  const { project, added } = inviteMembers(site(), ANN, ["Bob@site.example", BOB, ANN], "admin", NOW);
  expect([added, allowed(project, BOB), folderAccess(project, BOB, [])]).toEqual([[BOB], [], "hidden"]);
  const joined = joinProject(project, BOB, "", NOW);
  // An empty display name leaves the "bob" that the invitation took from the address.
  expect(joined.members[1]).toMatchObject({ status: "allowed", name: "bob", role: "admin" });
  expect(joinProject(joined, BOB, "Robert", NOW)).toBe(joined);
  expect(() => joinProject(project, "eve@site.example", "Eve", NOW)).toThrow("This project is private.");
  const open = joinProject(setProjectAccess(project, ANN, "open"), "eve@site.example", "Eve", NOW);
  expect(allowed(open, "eve@site.example")).toEqual(["saveCopy"]);
});

test("single permissions keep their order and the role", () => {
  // "addItems" lands in front although it was given last, since the list is rebuilt in the fixed
  // order.
  const project = setMemberPermissions(withBob(), ANN, BOB, "addItems", true);
  expect(project.members[1]).toMatchObject({
    role: "reviewer",
    permissions: ["addItems", "reviseFiles", "createSessions", "saveCopy"],
  });
  // A new role replaces the whole list, so the "addItems" given above is gone.
  expect(allowed(setMemberRole(project, ANN, BOB, "viewer"), BOB)).toEqual(["saveCopy"]);
  // Turns one permission into a name that `PROJECT_PERMISSIONS` lacks. Switching another one off
  // must not lose it, and it moves to the end.
  const newer = JSON.parse(JSON.stringify(project).replaceAll("createSessions", "notKnownYet"));
  const kept = setMemberPermissions(newer, ANN, BOB, "addItems", false).members[1]?.permissions;
  expect(kept).toEqual(["reviseFiles", "saveCopy", "notKnownYet"]);
  expect(() => setMemberRole(project, ANN, ANN, "viewer")).toThrow("The owner always has full control.");
  expect(() => setMemberPermissions(project, BOB, BOB, "fullControl", true)).toThrow("You do not have permission");
});

test("a folder has the access of the nearest folder above that has some", () => {
  const hidden = setFolderAccess(withBob(), ANN, BOB, "a", "hidden");
  const project = setFolderAccess(hidden, ANN, BOB, "c", "full");
  // With "a" hidden and "c" full, "b" takes over from "a", while "c" counts for itself even below
  // a hidden folder. "constructor" is a property that plain objects inherit, and it must not pass
  // for an entry.
  const levels = [[], ["a"], ["a", "b"], ["a", "b", "c"], ["constructor"]].map((chain) =>
    folderAccess(project, BOB, chain),
  );
  expect(levels).toEqual(["write", "hidden", "hidden", "full", "write"]);
  expect(folderAccess(setFolderAccess(project, ANN, BOB, "c", null), BOB, ["a", "c"])).toBe("hidden");
});

test("a file is checked out by one person at a time, and by nobody who has left", () => {
  const out = checkOutFile(withBob(), BOB, "f", NOW);
  // The later time is ignored: the holder's check-out stays as it was.
  expect(checkOutFile(out, BOB, "f", new Date())).toBe(out);
  expect(() => checkOutFile(out, ANN, "f", NOW)).toThrow("Checked out by bob@site.example since 2026-05-04.");
  // ANN may undo the check-out of another as the owner. Below, BOB fails because a reviewer lacks
  // "undoCheckouts".
  expect(undoCheckout(out, ANN, "f").checkouts).toEqual({});
  expect(() => undoCheckout(checkOutFile(withBob(), ANN, "f", NOW), BOB, "f")).toThrow("You do not have permission");
  // The three ways out are being blocked, leaving and being removed. Each must free the file.
  const gone = [blockMember(out, ANN, BOB, true), leaveProject(out, BOB, BOB), leaveProject(out, ANN, BOB)];
  expect(gone.map(({ checkouts }) => checkouts)).toEqual([{}, {}, {}]);
  expect(() => joinProject(gone[0]!, BOB, "Bob", NOW)).toThrow("You have been removed");
  // An address that isn't in the project is answered before permissions are looked at, so even an
  // outsider gets the same record back.
  expect(leaveProject(out, "eve@site.example", "mallory@site.example")).toBe(out);
  expect(() => leaveProject(out, ANN, ANN)).toThrow("The owner cannot leave");
});

test("the first check-in keeps the uploaded file as a revision, too", () => {
  const first = { author: ANN, date: "2026-01-01T00:00:00.000Z", blobKey: "f@1", size: 10 };
  const revision = { comment: `  ${"x".repeat(600)}  `, blobKey: "f@2", size: 12 };
  expect(() => checkInFile(site(), ANN, "f", revision, NOW, first)).toThrow("Check the file out");
  // The upload becomes number 1 and the check-in number 2. The comment loses its spaces first and
  // is then cut from 600 characters to 500.
  const project = checkInFile(checkOutFile(site(), ANN, "f", NOW), ANN, "f", revision, NOW, first);
  expect(revisionHistory(project, "f")).toEqual([
    { ...revision, number: 2, author: ANN, date: NOW.toISOString(), comment: "x".repeat(500), current: true },
    { ...first, number: 1, comment: "Uploaded", current: false },
  ]);
  expect([project.checkouts, revisionHistory(project, "other")]).toEqual([{}, []]);
});

test("links to join, and whom a session's owner can give a key", () => {
  // The addresses differ in the slash, query and fragment after "plans", and the slashes inside
  // the query must not end up in the link.
  for (const rest of ["/#/home", "?drawing=/plan.pdf", "/?drawing=/plan.pdf#/sessions"]) {
    const link = "https://app.example/plans/#/join/project/123-456-789";
    expect(joinLink(`https://app.example/plans${rest}`, "project", "123-456-789")).toBe(link);
  }
  // ANN is the owner herself, BOB is listed twice and "guest 4" is no address, so one person is
  // left.
  const members = [ANN, BOB, BOB, "guest 4"].map((id) => ({ id, status: "allowed" }));
  expect(sessionInvitees("ANN@site.example", ANN, ANN, members)).toEqual({ allowed: true, emails: [BOB] });
  expect(sessionInvitees(BOB, ANN, ANN, members)).toEqual({ allowed: false, emails: [] });
});
