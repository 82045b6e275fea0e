/*
 * Puts changeSharedProject to the test where a second administrator stores a record that they read
 * too early. Each test starts from a fresh server with Ann as admin and Bob and Cat as viewers,
 * then lets a stale record overwrite this page's change. Only advancing the fake clock brings on
 * the second look, so what `members` reads before and after `settle` can differ.
 */
import type { Project } from "@app/model/hub/project";
import { hubStore } from "@app/state/hubStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { inviteMembers, leaveProject, setMemberPermissions, setMemberRole } from "../../projects/projectModel";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { ProjectsApi } from "./ProjectsApi";
import { changeSharedProject } from "./sharedProjectChanges";
import { projectsApi } from "./sharedProjects";

const SERVER = "http://sessions.example";
const [ANN, BOB, CAT, DAN] = ["ann", "bob", "cat", "dan"].map((name) => `${name}@site.example`) as [
  string,
  string,
  string,
  string,
];

let server: TestSessionServer;
let id: string;

beforeEach(async () => {
  vi.useFakeTimers();
  server = new TestSessionServer();
  playInPage(server, SERVER);
  hubStore.set({ profile: { name: "Ann", email: ANN }, settings: { testServices: true, sessionServer: SERVER } });
  ({ id } = await projectsApi().create("Mill Lane", "Ann"));
  await changeSharedProject(id, (newest) => inviteMembers(newest, ANN, [BOB, CAT], "viewer", new Date()).project);
  // The invitation has a second look of its own pending; run out here, it doesn't mix with a
  // test's own change.
  await settle();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Enough for several looks of 2000 ms: one that stores something again is followed by another.
 */
const settle = () => vi.advanceTimersByTimeAsync(10_000);
const members = () =>
  server.projects.spaces
    .get(id)!
    .project.members.map(({ email, role, permissions }) => `${email.slice(0, 3)} ${role} ${permissions.length}`);

/** What another administrator does at the same moment: their page has read the record before this one changed it. */
async function atOnce(own: (newest: Project) => Project, theirs: (newest: Project) => Project): Promise<void> {
  const other = new ProjectsApi(SERVER, ANN);
  const [read] = await other.list();
  await changeSharedProject(id, own);
  // A bare put sends the whole record read earlier, and has no second look of its own.
  await other.put(theirs(read!));
}

test("two administrators who change a project's members at once keep what both did", async () => {
  await atOnce(
    (newest) => inviteMembers(setMemberRole(newest, ANN, BOB, "editor"), ANN, [DAN], "viewer", new Date()).project,
    (newest) => setMemberPermissions(leaveProject(newest, ANN, CAT), ANN, BOB, "invite", true),
  );
  // The later record has won for now: Bob's new role and Dan are gone.
  expect(members()).toEqual(["ann admin 12", "bob viewer 2"]);
  await settle();
  expect(members()).toEqual(["ann admin 12", "bob editor 8", "dan viewer 1"]);
});

test("whoever is removed is out, also when somebody else changed their rights at the same moment", async () => {
  await atOnce(
    (newest) => leaveProject(newest, ANN, CAT),
    (newest) => setMemberRole(newest, ANN, CAT, "editor"),
  );
  await settle();
  // Cat's `invited` is unchanged, so she counts as the same removed member despite her new role.
  expect(members()).toEqual(["ann admin 12", "bob viewer 1"]);
});

test("what this page or somebody else changes back meanwhile stays so", async () => {
  // Editor and back to viewer cancel out, so nothing is left to do again for Bob.
  for (const role of ["editor", "viewer"] as const) {
    await changeSharedProject(id, (newest) => setMemberRole(newest, ANN, BOB, role));
  }
  await atOnce(
    (newest) => setMemberRole(newest, ANN, CAT, "reviewer"),
    (newest) => setMemberRole(newest, ANN, CAT, "editor"),
  );
  await settle();
  expect(members()).toEqual(["ann admin 12", "bob viewer 1", "cat editor 8"]);
});
