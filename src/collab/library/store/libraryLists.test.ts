/*
 * Checks that saving the hub's lists merges into what is stored instead of overwriting it, and
 * that changes to a project start from its newest record. Several tests write to the store, the
 * hub or the server directly, to play someone else who got there first, then call the list
 * functions and look at what is kept. Local lists live in an in-memory store made anew for each
 * test; shared projects live on a session server played in the page.
 */
import type { CloudAccount } from "@app/model/hub/accounts";
import type { Project } from "@app/model/hub/project";
import { builtInStatusSets } from "@app/model/review-statuses/statusSets";
import { hubStore } from "@app/state/hubStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { checkInFile, checkOutFile, createProject, setProjectAccess } from "../../projects/projectModel";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { addSharedProject, dropSharedProject, projectsApi } from "../shared-spaces/sharedProjects";
import { Library } from "./library";
import { deleteProject, readLists, saveAccounts, saveProjects, saveStatusModels, updateProject } from "./libraryLists";
import { MemoryBackend } from "./memoryBackend";
import { setOpenedLibrary } from "./opened";

const ANN = "ann@site.example";
let store: MemoryBackend;
let library: Library;

beforeEach(() => {
  store = new MemoryBackend();
  let ids = 0;
  library = new Library(store, { newId: () => `i${++ids}` });
  setOpenedLibrary({ library, store });
  // Saves compare against the hub's lists: an element left from an earlier test would count as
  // known, and go unwritten when unchanged.
  hubStore.set({ accounts: [], projects: [], statusModels: builtInStatusSets });
});
afterEach(() => {
  setOpenedLibrary(null);
  vi.unstubAllGlobals();
});

const account = (id: string, label = id): CloudAccount => ({
  ...{ id, label, service: "box", mode: "test", connected: "2026-01-01" },
});
const project = (id: string): Project => ({
  ...createProject({
    ...{ id, name: id, owner: { email: ANN, name: "Ann" }, now: new Date() },
    ...{ existingNames: [], takenCodes: [] },
  }),
});

test("a list keeps what other windows and newer versions have put there", async () => {
  await saveAccounts([account("a"), account("b")]);
  const newer = { id: "n", service: "not known yet" };
  await store.changeKv("accounts", (list) => [...(list as object[]), account("theirs"), newer]);
  // Against the hub's a and b, a differs, c is new and b is gone. Only these three changes reach
  // the stored list, so "theirs" and "n", which the hub hasn't heard of, stay where they are.
  await saveAccounts([account("a", "renamed"), account("c")]);
  expect(await store.getKv("accounts")).toEqual([account("a", "renamed"), account("theirs"), newer, account("c")]);
  // The element "n" stays stored but has no label, so isAccount keeps it out of the hub.
  expect(hubStore.get().accounts.map(({ id }) => id)).toEqual(["a", "theirs", "c"]);
});

test("status sets begin with those that everybody has", async () => {
  const own = { id: "Site", name: "Site", values: ["Checked"] };
  // Nothing is stored yet, so the save starts from the built-in sets; otherwise the list would
  // hold only "Site".
  await saveStatusModels([...builtInStatusSets, own]);
  hubStore.set({ statusModels: [] });
  await readLists();
  expect(hubStore.get().statusModels).toEqual([...builtInStatusSets, own]);
});

test("a project's rules are asked of its newest record", async () => {
  await saveProjects([project("p")]);
  const { projects: asShownHere } = hubStore.get();
  await updateProject("p", (newest) => checkOutFile(newest, ANN, "file", new Date()));
  hubStore.set({ projects: asShownHere }); // another window didn't hear of it yet
  const checkOut = (newest: Project) => checkOutFile({ ...newest, owner: "x" }, "bob@site.example", "file", new Date());
  await expect(updateProject("p", checkOut)).rejects.toThrow("You do not have permission");
  const opened = await updateProject("p", (newest) => setProjectAccess(newest, ANN, "open"));
  // Ann's checkout is missing from the hub's stale copy, so finding it beside the new access shows
  // that the change was applied to the stored record.
  expect(opened).toMatchObject({ access: "open", checkouts: { file: { by: ANN } } });
  expect([hubStore.get().projects, await store.getKv("projects")]).toEqual([[opened], [opened]]);
  await expect(updateProject("gone", (one) => one)).rejects.toThrow("That project is not available.");
});

test("a deleted project takes its files and revisions along, and no others", async () => {
  const bytes = new Uint8Array([1]);
  const kept = await library.upload("personal", null, "kept.pdf", bytes);
  const { id } = await library.upload("p", null, "plan.pdf", bytes);
  await store.writeBlob(`${id}@1`, bytes);
  // The second key is the plain id of a file in another space. Of the revision keys, deletion
  // takes only those ending in "@" and digits, so kept.pdf must survive.
  const revised = [`${id}@1`, kept.id].reduce((made, blobKey) => {
    const revision = { comment: "", blobKey, size: 1 };
    return checkInFile(checkOutFile(made, ANN, id, new Date()), ANN, id, revision, new Date());
  }, project("p"));
  await saveProjects([revised, project("q")]);
  await deleteProject("p");
  const blobs = await Promise.all([id, `${id}@1`, kept.id].map((key) => store.readBlob(key)));
  expect([blobs, hubStore.get().projects.map((one) => one.id)]).toEqual([[null, null, bytes], ["q"]]);
});

test("a shared project is changed on the server, over what others did there", async () => {
  const server = new TestSessionServer();
  playInPage(server, hubStore.get().settings.sessionServer);
  hubStore.set({ profile: { name: "Ann", email: ANN } });
  const shared = await projectsApi().create("Mill Lane", "Ann");
  addSharedProject(shared);
  const space = server.projects.spaces.get(shared.id)!;
  // Set on the server alone, so the update below has to keep a checkout that the hub's copy lacks.
  space.project = checkOutFile(space.project, ANN, "file", new Date());
  await updateProject(shared.id, (newest) => setProjectAccess(newest, ANN, "open"));
  expect(space.project).toMatchObject({ access: "open", checkouts: { file: { by: ANN } } });
  await saveProjects([...hubStore.get().projects, project("own")]);
  // The shared project was in the saved list too, but is filtered out before anything is stored
  // here.
  expect(await store.getKv("projects")).toMatchObject([{ id: "own" }]);
  await deleteProject(shared.id);
  expect([server.projects.spaces.size, hubStore.get().projects.length]).toEqual([0, 1]);
  dropSharedProject(shared.id);
});
