/*
 * Runs a Library over a memory backend and a ProjectSpaceBackend, with real HTTP requests to a
 * test session server. Tests look at three places: the local store, the server's own maps and what
 * the library gives. `become` has to come before anything that asks the server, since
 * `projectsApi` takes person and address from the hub's store at each call. Setting
 * `server.projects.cut` makes matching requests break off, either before or after the server has
 * done them.
 */
import { hubStore } from "@app/state/hubStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createProject, inviteMembers } from "../../projects/projectModel";
import { ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { register, signOut } from "../../server-sign-in/signingIn";
import { serveOverHttp } from "../../test-server/serveOverHttp";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { Library } from "../store/library";
import { markupsKey, PERSONAL } from "../store/libraryItems";
import { MemoryBackend } from "../store/memoryBackend";
import { CombinedLibraryBackend } from "./CombinedLibraryBackend";
import { ProjectSpaceBackend } from "./ProjectSpaceBackend";
import { addSharedProject, isShared, projectsApi, refreshSharedProjects, sharedProjectIds } from "./sharedProjects";

const ANN = "ann@site.example";
const BOB = "bob@site.example";

let server: TestSessionServer;
let http: Awaited<ReturnType<typeof serveOverHttp>>;
let local: MemoryBackend;
let library: Library;
let project: string;
/**
 * Counts on across tests: openings are remembered by item id for as long as the module lives, so a
 * repeated id would inherit an earlier test's opening.
 */
let ids = 0;

beforeEach(async () => {
  server = new TestSessionServer();
  http = await serveOverHttp(server);
  become(ANN);
  const made = await projectsApi().create("Mill Lane", "Ann");
  addSharedProject(made);
  project = made.id;
  local = new MemoryBackend();
  library = libraryOver(local);
});
afterEach(async () => {
  server.projects.cut = null;
  http.close();
  hubStore.set({ projects: [] });
});

function libraryOver(store: MemoryBackend): Library {
  // Gets the function `projectsApi`, not its result, so a library that exists already acts for the
  // new person after `become`. Its known items start out empty, like those of a newly loaded page.
  const spaces = new ProjectSpaceBackend(projectsApi, sharedProjectIds);
  return new Library(new CombinedLibraryBackend(store, spaces, isShared), { newId: () => `i${++ids}` });
}

function become(email: string): void {
  hubStore.set({ profile: { name: "", email }, settings: { testServices: true, sessionServer: `${http.address}//` } });
}

const bytes = (text: string) => new TextEncoder().encode(text);
const text = async (id: string) => new TextDecoder().decode(await library.read(id));
const onServer = () => server.projects.spaces.get(project)!;

async function uploadWithMarkups(space: string): Promise<string> {
  const { id } = await library.upload(space, null, "Plan #2.pdf", bytes("plan"));
  await library.saveMarkups(id, "<xfdf/>");
  return id;
}

test("a file in a shared project is there for everybody in it", async () => {
  const id = await uploadWithMarkups(project);
  // Nothing is kept locally; the server has the contents under the item's id and the markups under
  // a key of their own.
  expect([await local.listAll(), [...onServer().blobs.keys()]]).toEqual([[], [id, markupsKey(id)]]);

  const shared = onServer();
  shared.project = inviteMembers(shared.project, ANN, [BOB], "reviewer", new Date()).project;
  become(BOB);
  expect(await projectsApi().byCode(shared.project.code)).toEqual({ id: project, status: "invited" });
  // An invitation alone opens no files; Bob has to join first.
  await expect(projectsApi().items(project)).rejects.toThrow("You are not in this project.");
  await projectsApi().join(project, "Bob");
  library = libraryOver(new MemoryBackend());
  expect(await projectsApi().readBlob(project, "unknown")).toBeNull();
  // Listing comes before reading: the backend finds a blob's project only through an item that it
  // has listed or stored.
  const [item] = await library.list(project, null);
  expect([item!.name, await text(item!.id), await library.readMarkups(id)]).toEqual(["Plan #2.pdf", "plan", "<xfdf/>"]);
  await library.delete([id]);
  expect([onServer().items.size, onServer().blobs.size]).toEqual([0, 0]);
});

test("a server can't pass the person's own documents off as a project of its own", async () => {
  const space = onServer();
  // The spread copies references, so both spaces hold the same `items` map, and the zero below
  // counts for both.
  server.projects.spaces.set(PERSONAL, { ...space, project: { ...space.project, id: PERSONAL } });
  expect(await refreshSharedProjects()).toBe(true);
  await uploadWithMarkups(PERSONAL);
  expect([(await local.listAll()).length, onServer().items.size]).toEqual([1, 0]);
});

test("files move into a project and out again with their markups", async () => {
  const id = await uploadWithMarkups(PERSONAL);
  await library.move([id], project, null);
  expect([await local.listAll(), await local.readBlob(id), await text(id)]).toEqual([[], null, "plan"]);
  await library.move([id], PERSONAL, null);
  expect([onServer().items.size, await text(id), await library.readMarkups(id)]).toEqual([0, "plan", "<xfdf/>"]);

  const other = await projectsApi().create("Other", "Ann");
  addSharedProject(other);
  // Both projects lie in one ProjectSpaceBackend and the id stays the same. Its entry must survive
  // the removal from the first project, which is why `deleteFrom` forgets an id only while it is
  // still noted for the space it left.
  await library.move([id], project, null);
  await library.move([id], other.id, null);
  expect([onServer().items.size, await text(id), await library.readMarkups(id)]).toEqual([0, "plan", "<xfdf/>"]);
});

// Breaks off at the item, at its contents and at its markups. With `true` the server has carried
// the request out and only the answer is lost. The patterns count on a fresh server calling its
// first project shared-1.
test.each([
  ["PUT /shared-1/items", false],
  ["PUT /shared-1/items", true],
  ["PUT /shared-1/blobs", false],
  ["PUT /shared-1/blobs/.+#xfdf", true],
])("when the server breaks off at %s (done: %s), a file that was to move there stays", async (at, isDone) => {
  const id = await uploadWithMarkups(PERSONAL);
  // Set only after the upload, and lifted before the checks, so that just the move is disturbed.
  server.projects.cut = { at: new RegExp(at), isDone };
  const moving = library.move([id], project, null);
  await expect(moving).rejects.toThrow("is not answering, so shared projects cannot be reached.");
  server.projects.cut = null;
  expect([await text(id), await library.readMarkups(id)]).toEqual(["plan", "<xfdf/>"]);
  expect((await library.get(id)).space).toBe(PERSONAL);
});

test.each([false, true])(
  "a file on its way out of a project is in one place at least (answer lost: %s)",
  async (isDone) => {
    const id = await uploadWithMarkups(project);
    // Deleting from the project is what fails here, so the personal copy must already be complete
    // by then. With `false` the server still has the item, yet the library may list it only once.
    server.projects.cut = { at: /items\/delete/, isDone };
    await expect(library.move([id], PERSONAL, null)).rejects.toBeInstanceOf(ServerUnreachableError);
    server.projects.cut = null;
    expect([await text(id), (await library.list(PERSONAL, null)).length]).toEqual(["plan", 1]);
    expect(await library.list(project, null)).toEqual([]);
  },
);

test("a file whose contents didn't arrive isn't left for others to find", async () => {
  // `writeBlob` refuses an item it doesn't know, so the item is stored ahead of its contents and
  // has to be taken back. The pattern stops only PUTs, which lets that deletion through.
  server.projects.cut = { at: /PUT .*blobs/, isDone: false };
  await expect(library.upload(project, null, "plan.pdf", bytes("plan"))).rejects.toBeInstanceOf(ServerUnreachableError);
  expect(onServer().items.size).toBe(0);
});

test("somebody who was taken out of a project moves none of its files by saving them", async () => {
  const id = await uploadWithMarkups(project);
  // The library still knows the item while the refreshed list has lost its project. The save must
  // then fail, not fall back to the local store.
  become(BOB);
  await refreshSharedProjects();
  expect([isShared(project), hubStore.get().projects]).toEqual([false, []]);
  await expect(library.saveMarkups(id, "bob")).rejects.toThrow("You are not in this project.");
  expect([await local.listAll(), onServer().items.size]).toEqual([[], 1]);
});

test("where the server doesn't keep when a file was saved, others' markups are still not replaced", async () => {
  const id = await uploadWithMarkups(project);
  // Replacing the value of a key that the map already holds adds no further round to `forEach`.
  onServer().items.forEach((item, key, items) => {
    const { saved, replaced, ...kept } = item;
    items.set(key, kept);
  });
  const { saved: since } = await library.newest(id);
  expect(await library.saveFile(id, { markups: "theirs", since })).not.toBeNull();
  onServer().items.forEach((item, key, items) => {
    const { saved, replaced, ...kept } = item;
    // Without `saved`, `itemIn` fills in `modified`: the file now counts as saved in 2030, which
    // isn't `since`, so the next save gives null.
    items.set(key, { ...kept, modified: "2030-01-01T00:00:00.000Z" });
  });
  expect(await library.saveFile(id, { markups: "mine", since })).toBeNull();
});

test("changes to a file take back nothing that others did since it was last listed", async () => {
  const id = await uploadWithMarkups(project);
  const theirs = libraryOver(new MemoryBackend());
  await theirs.list(project, null);
  const { saved } = await theirs.saveMarkups(id, "theirs");
  // `library` last saw the item before the other page saved its markups; a rename built on that
  // old record would set `saved` back.
  await library.rename(id, "House.pdf");
  expect(onServer().items.get(id)).toMatchObject({ name: "House.pdf", saved });
  const folder = await theirs.createFolder(project, null, "Level 2");
  await theirs.move([id], project, folder.id);
  // `library` hasn't listed since the move. An item that differs from the known one only in
  // `opened` isn't sent by `putItem`, so no old folder gets stored.
  await library.markOpened(id);
  expect(onServer().items.get(id)).toMatchObject({ name: "House.pdf", parentId: folder.id });
});

test("only what was opened here is recent, also where nothing may be changed", async () => {
  const id = await uploadWithMarkups(project);
  const other = await uploadWithMarkups(project);
  // An opening that stands in the server's record is a colleague's; `withOwnOpening` replaces it
  // with this browser's, here null.
  onServer().items.set(other, { ...onServer().items.get(other)!, opened: "2026-05-01T10:00:00.000Z" });
  server.projects.cut = { at: /PUT/, isDone: false };
  await library.markOpened(id);
  expect((await library.recent()).map((item) => item.id)).toEqual([id]);
});

test("a server that doesn't answer keeps nobody from their own files", async () => {
  await library.markOpened((await library.upload(PERSONAL, null, "own.pdf", bytes("own"))).id);
  await library.markOpened(await uploadWithMarkups(project));
  // The uploads above need real timers and a real `fetch`. The fake clock must be in place before
  // `recent` starts its wait of 4000 ms, which the 5000 below exceed; then the project's known
  // items stand in for the answer.
  vi.useFakeTimers();
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  const recent = library.recent();
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  expect((await recent).map(({ name }) => name).sort()).toEqual(["Plan #2.pdf", "own.pdf"]);
});

test("a project that was made while the list was on its way stays in it", async () => {
  const refreshing = refreshSharedProjects();
  // The refresh has noted its request before its first await. Adding a project resets that note,
  // so the answer, which lacks "new", is dropped and the result is false.
  addSharedProject({ ...hubStore.get().projects[0]!, id: "new" });
  expect([await refreshing, isShared("new"), hubStore.get().projects.length]).toEqual([false, true, 2]);
});

test("whoever signs out leaves no shared projects behind", async () => {
  const { address } = http;
  await register(address, ANN, "Ann", "correct horse");
  server.config = { ...server.config, mode: "accounts" };
  expect([await refreshSharedProjects(), hubStore.get().projects.length]).toEqual([true, 1]);
  await signOut(address);
  // A 401 counts as an empty answer, not as a failure: hence true, and the shared projects leave
  // the hub.
  expect([await refreshSharedProjects(), hubStore.get().projects, isShared(project)]).toEqual([true, [], false]);
});

test("the hub's list keeps local projects, and all of it when the server fails", async () => {
  const owner = { email: ANN, name: "" };
  const own = createProject({ id: "own", name: "Own", owner, now: new Date(), existingNames: [], takenCodes: [] });
  hubStore.set(({ projects }) => ({ projects: [...projects, own] }));
  expect(await refreshSharedProjects()).toBe(true);
  const names = () => hubStore.get().projects.map(({ name }) => name);
  // "Own" was added last but comes first, since a refresh puts the server's projects after the
  // local ones.
  expect(names()).toEqual(["Own", "Mill Lane"]);
  server.projects.cut = { at: /GET/, isDone: true };
  expect([await refreshSharedProjects(), names()]).toEqual([false, ["Own", "Mill Lane"]]);
});
