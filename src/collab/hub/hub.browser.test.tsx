/*
 * Drives the home area and its dialogs in a real browser against a session server that is played
 * inside the page. Each test starts with Ann's profile, an opened library and a freshly mounted
 * root, and acts through the page, the hub store or the library directly. Most people in the tests
 * are changed by setting another profile, so one window plays several members in turn. Library,
 * store and local storage outlast a test and are emptied after it.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { closeHubDialog, hubStore, navigateHub, openHubDialog } from "@app/state/hubStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { testForm } from "@quorvel/forms/fields/testForm";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { setProfile, setSessionServer } from "../hubSettings";
import { ProjectsApi } from "../library/shared-spaces/ProjectsApi";
import { projectsApi } from "../library/shared-spaces/sharedProjects";
import { readItemBlob } from "../library/store/itemFiles";
import { PERSONAL } from "../library/store/libraryItems";
import { updateProject } from "../library/store/libraryLists";
import { markedUpFile } from "../library/store/markedUpFile";
import { library } from "../library/store/opened";
import { openLibrary } from "../library/store/openLibrary";
import {
  checkOutFile,
  inviteMembers,
  joinProject,
  revisionHistory,
  setFolderAccess,
  setMemberPermissions,
} from "../projects/projectModel";
import { playInPage } from "../test-server/playInPage";
import { TestSessionServer } from "../test-server/TestSessionServer";
import { HubDialogs } from "./home/HubDialogs";
import { HubRoot } from "./home/HubRoot";
import { checkIn } from "./library-screen/checkIn";

const SERVER = "http://sessions.example";
const ANN = "ann@site.example";
const BOB = "bob@site.example";
/**
 * A small PDF with one text field. Its exact bytes matter: later tests compare the first revision
 * with them.
 */
const PLAN = new Uint8Array(testForm({ price: { entries: "/FT /Tx" } }));
let server: TestSessionServer;
let root: Root;

// The server address and the profile are set before the library opens and the hub is rendered, so
// that no test begins with the first-time state unless it clears the profile itself. The function
// returned at the end is run by vitest as the teardown.
beforeEach(async () => {
  await page.viewport(1200, 800);
  server = new TestSessionServer();
  playInPage(server, SERVER);
  setSessionServer(SERVER);
  setProfile({ name: "Ann Lee", email: ANN });
  await openLibrary();
  const host = document.body.appendChild(document.createElement("div"));
  host.className = "frame";
  host.style.height = "100vh";
  root = createRoot(host);
  root.render(
    <>
      <HubRoot />
      <HubDialogs />
    </>,
  );
  return () => {
    root.unmount();
    host.remove();
  };
});
// Only the top level of the personal space is listed and deleted here. Unstubbing takes away the
// desktop object that one test sets; left in place, it would make the later tests run as the
// desktop window.
afterEach(async () => {
  await library().delete((await library().list(PERSONAL, null)).map(({ id }) => id));
  navigateHub({ view: "viewer" });
  hubStore.set({ projects: [] });
  vi.unstubAllGlobals();
  localStorage.clear();
});

/**
 * With a string the whole name must match, so button("Costs") does not also find "Actions for
 * Costs".
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * Reads the store and not the page, which is why most tests poll it until the expected text is
 * there.
 */
const toast = () => appStore.get().toast?.text;
const menu = async (item: string, action: string) => {
  await button(`Actions for ${item}`).click();
  await page.getByRole("menuitem", { name: action, exact: true }).click();
};
const pdf = (name: string) => new File([PLAN], name, { type: "application/pdf" });

test("drawings are added, put into folders, found, renamed and deleted", async () => {
  navigateHub({ view: "documents" });
  await expect.element(page.getByText("This folder is empty. Upload PDF drawings or drop them here.")).toBeVisible();
  const upload = document.querySelector<HTMLInputElement>("input[aria-label='Drawings to upload']")!;
  // The text file goes in with the two drawings to show that one wrong file does not hold back the
  // others.
  await userEvent.upload(upload, [pdf("a.pdf"), pdf("b.pdf"), new File(["x"], "notes.txt")]);
  await expect.poll(toast).toBe("Only PDF drawings can be added; skipped notes.txt.");

  await button("New folder").click();
  const name = page.getByRole("textbox", { name: "Folder name" });
  // The slash is refused while typing, before anything is sent; the dialog stays open for the
  // better name.
  await name.fill("Level 1/2");
  await expect.element(page.getByRole("alert")).toHaveTextContent("Names cannot contain");
  await name.fill("Level 1");
  await userEvent.keyboard("{Enter}");
  await page.getByRole("checkbox", { name: "Select a.pdf" }).click();
  await button("Move to").click();
  await page.getByRole("dialog").getByRole("button", { name: "Level 1" }).click();
  await button("Move here").click();
  await expect.poll(toast).toBe("Moved to Level 1.");
  await expect.element(button("a.pdf")).not.toBeInTheDocument();

  // The search finds a drawing by part of its name even though it lies in Level 1 by now. It is
  // cleared later, so that the folder itself is listed again.
  await page.getByRole("textbox", { name: "Search by name" }).fill("a.p");
  await expect.element(button("a.pdf")).toBeVisible();
  await menu("a.pdf", "Rename");
  await userEvent.keyboard("plan"); // the ending stays
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  await page.getByRole("textbox", { name: "Search by name" }).fill("");
  await menu("Level 1", "Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // Two items: the folder and the renamed drawing that was moved into it. Only b.pdf, which stayed
  // at the top, is left.
  await expect.poll(toast).toBe("Deleted 2 items.");
  expect((await library().list(PERSONAL, null)).map((item) => item.name)).toEqual(["b.pdf"]);
});

test("the second half of a double click does nothing to what the first one brought under the pointer", async () => {
  const outer = await library().createFolder(PERSONAL, null, "Outer");
  await library().createFolder(PERSONAL, outer.id, "Inner");
  navigateHub({ view: "documents" });
  await expect.element(button("Outer")).toBeVisible();
  // Clicks are dispatched by hand, because the count in "detail" is what tells the first half of a
  // double click from the second: 1 here, 2 below.
  button("Outer")
    .element()
    .dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }));
  await expect.element(button("Inner")).toBeVisible();
  // The cell beside the name stands for the place where the pointer would rest once the folder's
  // content has been replaced.
  const beside = button("Inner").element().closest("td")!;
  for (const type of ["click", "dblclick"]) beside.dispatchEvent(new MouseEvent(type, { bubbles: true, detail: 2 }));
  // Still the outer folder: had the second half counted, the route would now name the inner one.
  expect(hubStore.get().route).toEqual({ view: "documents", folder: outer.id });

  // The second click must not reach the dialog that the first one opened; Cancel can be clicked
  // only if the dialog is still there.
  await userEvent.dblClick(button("New folder"));
  await button("Cancel").click();
  await menu("Inner", "Delete");
  await userEvent.keyboard("{Enter}"); // out of habit
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // Enter closed the dialog without deleting, so the inner folder is still in its parent.
  expect(await library().list(PERSONAL, outer.id)).toHaveLength(1);
});

/** A project of Ann's on the server, with Bob as a reviewer who may not see one of its folders. */
async function sharedProject() {
  const { id, code } = await projectsApi().create("Mill Lane", "Ann");
  navigateHub({ view: "projects" });
  await button("Mill Lane").click();
  const folder = await library().createFolder(id, null, "Costs");
  // The one markup has a fixed id, so that tests can find it again in a checked-in PDF.
  const markups = writeXfdf([
    createAnnotation("square", { id: "box", page: 0, box: { x1: 9, y1: 9, x2: 50, y2: 50 }, rotation: 0 }),
  ]);
  const file = await library().addDrawing(
    { space: id, parentId: null, name: "plan.pdf", mime: "application/pdf" },
    PLAN,
    markups,
  );
  // Bob is invited and joined before the folder is hidden from him, all in one update, and the
  // access is set in Ann's name.
  await updateProject(id, (project) => {
    const invited = inviteMembers(project, ANN, [BOB], "reviewer", new Date()).project;
    return setFolderAccess(joinProject(invited, BOB, "Bob", new Date()), ANN, BOB, folder.id, "hidden");
  });
  return { id, code, file };
}

test("members of a project see and do what they may, and a join link is followed when they agree", async () => {
  const { id, code } = await sharedProject();
  await expect.element(button("Costs")).toBeVisible();
  await expect.element(button("Upload")).toBeEnabled();

  setProfile({ name: "Bob", email: BOB });
  // Emptied, so that only requests from here on are counted.
  server.log.length = 0;
  const join = page.getByRole("dialog", { name: "Join a project" }).getByRole("button", { name: "Join" });
  // Counts the requests that carry a join code in their path.
  const asked = () => server.log.filter((line) => line.includes("/code/")).length;
  navigateHub({ view: "join", kind: "project", code });
  await expect.element(join).toBeEnabled();
  // The link has opened and filled in the dialog, yet the server has not been asked: 0 requests
  // before the click on Join, 1 after it.
  expect(asked()).toBe(0);
  await join.click();
  await expect.poll(() => hubStore.get().route).toEqual({ view: "project", project: id });
  expect(asked()).toBe(1);
  await expect.element(button("plan.pdf")).toBeVisible();
  await expect.element(button("Upload")).toBeDisabled();
  await expect.element(button("Costs")).not.toBeInTheDocument();
  // Without the right to save a copy, Download is disabled, while starting a session with the
  // drawing stays possible.
  await updateProject(id, (project) => setMemberPermissions(project, ANN, BOB, "saveCopy", false));
  await button("Actions for plan.pdf").click();
  await expect.element(page.getByRole("menuitem", { name: "Download" })).toBeDisabled();
  await expect.element(page.getByRole("menuitem", { name: "Start a session with it" })).toBeEnabled();
  await userEvent.keyboard("{Escape}");

  // Whoever says or shows who they are goes on with the link.
  setProfile({ name: "", email: "" });
  // With no address stored, this leads to the settings and the link waits.
  navigateHub({ view: "join", kind: "project", code });
  await page.getByRole("textbox", { name: "Your name" }).fill("C");
  // Storing a profile replaces the "C" that was typed but not saved, and the new address lets the
  // waiting link go on to the join dialog.
  setProfile({ name: "Cat", email: "cat@site.example" }); // as signing in does
  await join.click();
  expect(hubStore.get().profile.name).toBe("Cat");
  // Cat was never invited, so joining is refused and she stays on the list of projects.
  await expect.element(page.getByText("This project is private. Ask its owner to invite you.")).toBeVisible();
  expect(hubStore.get().route.view).toBe("projects");
});

test("members who joined meanwhile aren't shown as invited", async () => {
  const { id } = await sharedProject();
  const cat = "cat@site.example";
  await updateProject(id, (project) => inviteMembers(project, ANN, [cat], "viewer", new Date()).project);
  // Goes to the server through a separate client in Cat's name, past the hub store of this page,
  // where she was last written as invited.
  await new ProjectsApi(SERVER, cat).join(id, "Cat Moss"); // in her own window
  openHubDialog("members", id);
  const members = page.getByRole("dialog");
  await expect.element(members.getByText("Cat Moss")).toBeVisible();
  await expect.element(members.getByText("- invited")).not.toBeInTheDocument();
  closeHubDialog();
});

test("a folder stays while somebody has a file in it checked out", async () => {
  const { id, file } = await sharedProject();
  // Relies on the folder being listed ahead of plan.pdf, which is at the top level too at this
  // point.
  const folder = (await library().list(id, null))[0]!;
  await library().move([file.id], id, folder.id);
  // Bob holds the file while Ann tries to delete the folder around it.
  await updateProject(id, (project) => checkOutFile(project, BOB, file.id, new Date()));
  await menu("Costs", "Delete");
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await expect.element(page.getByRole("dialog").getByText("plan.pdf is checked out.")).toBeVisible();
  // The refusal must leave the content alone: the drawing is still in the folder.
  expect(await library().list(id, folder.id)).toHaveLength(1);
  closeHubDialog();
});

test("a revision has the markups of the file in it, and nothing is written without a check-out", async () => {
  const { id, file } = await sharedProject();
  // The null in place of a file means that the library's own copy is checked in.
  await expect(checkIn(id, file, "", null)).rejects.toThrow("Check the file out before checking it in.");
  // Blobs of revisions are kept under the file id, "@" and the number. Null shows that the refused
  // check-in did not even store revision 1.
  expect(await readItemBlob(`${file.id}@1`)).toBeNull();

  await updateProject(id, (project) => checkOutFile(project, ANN, file.id, new Date()));
  // A refused file does not use up the check-out: the next call succeeds without a new one.
  await expect(checkIn(id, file, "", new File(["x"], "notes.txt"))).rejects.toThrow("Only PDF drawings");
  expect(await checkIn(id, file, "Door moved", null)).toBe(2);
  const project = hubStore.get().projects.find((one) => one.id === id)!;
  const revisions = revisionHistory(project, file.id);
  // The newest comes first. The upload counts as revision 1, so the first check-in is number 2.
  expect(revisions.map(({ number, comment }) => [number, comment])).toEqual([
    [2, "Door moved"],
    [1, "Uploaded"],
  ]);
  const [latest, first] = await Promise.all(revisions.map(({ blobKey }) => readItemBlob(blobKey)));
  // Revision 1 is the upload, byte for byte, while the latest one carries the square inside the
  // PDF.
  expect(first).toEqual(PLAN);
  const { xfdf } = await readPdfAnnotations(latest!);
  expect(readXfdf(xfdf!).annotations.map((markup) => markup.id)).toEqual(["box"]);
  // Checking in also gives the file free again.
  expect(project.checkouts).toEqual({});
});

test("a version that was drawn on elsewhere is checked in with its markups, and with those that the library has", async () => {
  const { id, file } = await sharedProject();
  const box = { x1: 9, y1: 9, x2: 50, y2: 50 };
  const square = (markupId: string) => createAnnotation("square", { id: markupId, page: 0, box, rotation: 0 });
  const place = { space: PERSONAL, parentId: null, name: "home.pdf", mime: "application/pdf" };
  // Made by way of the personal library: a PDF with the markup "new" written into it, as if it had
  // been drawn on in another program.
  const version = await markedUpFile(await library().addDrawing(place, PLAN, writeXfdf([square("new")])));
  const send = () => checkIn(id, file, "", new File([version as Uint8Array<ArrayBuffer>], "plan.pdf"));

  // Broken off after the file was replaced: the first upload must outlast the next try.
  const checkOut = () => updateProject(id, (project) => checkOutFile(project, ANN, file.id, new Date()));
  await checkOut();
  // Only the first call is replaced. The inner call reaches the real method, because the one-time
  // version is used up by then, so the file is truly replaced before the error is thrown.
  const upload = vi.spyOn(library(), "replaceFile").mockImplementationOnce(async (...given) => {
    await library().replaceFile(...given);
    throw new Error("The connection was lost.");
  });
  await expect(send()).rejects.toThrow("The connection was lost.");
  upload.mockRestore();
  // Again number 2 and not 3, since the broken try recorded no revision, and its check-out still
  // holds.
  expect(await send()).toBe(2);
  // By the second try the library's file is already the new version. Had revision 1 been taken
  // from it then, the original upload would be lost.
  expect(await readItemBlob(`${file.id}@1`)).toEqual(PLAN);

  // The markup from the sent PDF and the one that the library already had are both there.
  const { xfdf } = await readPdfAnnotations(await markedUpFile(file));
  expect(
    readXfdf(xfdf!)
      .annotations.map((markup) => markup.id)
      .sort(),
  ).toEqual(["box", "new"]);
});

test("the desktop window has no servers, but the files of the computer", async () => {
  const openRecent = vi.fn();
  const recent = [{ key: "k1", name: "site.pdf", folder: "Plans" }];
  // Set before going home, because the screen looks for this object when it renders. It has just
  // the three members that are given here.
  vi.stubGlobal("quorvelDesktop", { recentFiles: async () => recent, onRecent() {}, openRecent });
  navigateHub({ view: "home" });
  await userEvent.dblClick(button("site.pdf"));
  // One call, although the row was clicked twice.
  expect(openRecent.mock.calls).toEqual([["k1"]]);
  const sections = [...document.querySelectorAll("nav[aria-label='Sections'] button")].map((one) => one.textContent);
  // Sessions and accounts are missing from the list. The slice leaves out the profile button,
  // which stands in the same navigation.
  expect(sections.slice(0, 4)).toEqual(["Home", "My documents", "Projects", "Settings"]);
  await expect.element(button("Start session")).not.toBeInTheDocument();
  await button("Settings").click();
  await expect.element(page.getByRole("textbox", { name: "Your name" })).toBeVisible();
  await expect.element(page.getByRole("textbox", { name: "Session server" })).not.toBeInTheDocument();
  navigateHub({ view: "join", kind: "session", code: "100-000-001" });
  await expect.poll(toast).toBe("Live sessions can't be joined in this window. Open the link in a web browser.");
  // A session link cannot be followed without servers, so it ends at the drawing with a message
  // and no dialog.
  expect(hubStore.get().route.view).toBe("viewer");
});

test("what is typed into the settings stays when they are left without saving", async () => {
  setProfile({ name: "Ann", email: "ann@site.org" });
  navigateHub({ view: "settings" });
  await page.getByRole("textbox", { name: "Your name" }).fill("Anna Architect");
  // Not a whole address on purpose, to show that one bad field does not cost the person the other.
  await page.getByRole("textbox", { name: "E-mail" }).first().fill("anna@");
  navigateHub({ view: "home" });
  // The name is stored on leaving and the former address stays; the toast tells of the fault.
  await expect.poll(() => hubStore.get().profile).toEqual({ name: "Anna Architect", email: "ann@site.org" });
  expect(toast()).toBe("That e-mail address does not look right.");
});

// The dialog is opened without an address in the profile. Its Settings button must both close it
// and lead to the page with the e-mail field.
test("whoever starts a session without an address is led to where it goes", async () => {
  setProfile({ name: "", email: "" });
  openHubDialog("create-session");
  const dialog = page.getByRole("dialog", { name: "Start a session" });
  await dialog.getByRole("button", { name: "Settings" }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(page.getByRole("textbox", { name: "E-mail" }).first()).toBeVisible();
});
