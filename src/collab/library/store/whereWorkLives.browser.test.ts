/*
 * Opens a drawing from each kind of place it can come from, draws on it, and compares what the
 * header says with where the work was written. The spies set up in `beforeAll` push a word into
 * `written` for each save, and a test empties that list before the step it wants to watch. One
 * screen, one library and one account connector serve the whole run. So `afterEach` closes what is
 * still open, and a test starts with no drawing in front.
 */
import { samplePlan, TestScreen } from "@app/adapter/engine/testScreen";
import { draftStorage } from "@app/drawings/drafts/draftStorage";
import { saveMarkups } from "@app/drawings/exporting/saveMarkups";
import { openBytes } from "@app/drawings/opening/openBytes";
import { runSave } from "@app/drawings/save-state/runSave";
import { saveBadge } from "@app/drawings/save-state/saveBadge";
import { saveState, saveTargetOf } from "@app/drawings/save-state/saveState";
import { installSaveWatch } from "@app/drawings/save-state/saveWatch";
import { activate, close, installTabs } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { desktopHooks, libraryHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { hubStore } from "@app/state/hubStore";
import type { SaveAnswer } from "@app/state/saveQuestion";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import type { CloudConnector } from "../../cloud/connectors/cloudConnector";
import { setProfile, setSessionServer } from "../../hubSettings";
import { playInPage } from "../../test-server/playInPage";
import { TestSessionServer } from "../../test-server/TestSessionServer";
import { openLeftFile } from "../offerLibrary";
import { addSharedProject, projectsApi } from "../shared-spaces/sharedProjects";
import { PERSONAL } from "./libraryItems";
import { library } from "./opened";
import { openFromAccount, openFromLibrary } from "./openingDrawings";
import { openLibrary } from "./openLibrary";

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses must be created earlier
 * still, by `vi.hoisted`.
 */
const askToSave = vi.hoisted(() => vi.fn<(name: string) => Promise<SaveAnswer>>());
vi.mock("@app/state/saveQuestion", () => ({ askToSave }));
/**
 * Stands for the connector of whatever account is asked for. `read` and `write` get their
 * behaviour in `beforeAll`, while `canWriteAt` has to agree from the start, or saving to the
 * account is refused.
 */
const box = vi.hoisted(() => ({ read: vi.fn(), write: vi.fn(), canWriteAt: () => true }) as Partial<CloudConnector>);
vi.mock("../../cloud/connectors/connectAccount", () => ({ connectorOf: async () => box }));

let screen: TestScreen;
let plan: Uint8Array;
/** Where something was written, in this order. */
let written: string[] = [];

beforeAll(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  installTabs();
  installSaveWatch();
  await openLibrary();
  plan = await samplePlan();
  // Bound before the spy goes in: fetched later, it would be the spy itself, calling itself
  // without end. Only `saveFile` is watched, so a file put in by `addDrawing` leaves no "library"
  // in `written`.
  const save = library().saveFile.bind(library());
  vi.spyOn(library(), "saveFile").mockImplementation((...request) => {
    written.push("library");
    return save(...request);
  });
  // A copy for each reader, so that nothing done to those bytes reaches the plan that the other
  // tests open.
  vi.mocked(box.read!).mockImplementation(async () => plan.slice());
  vi.mocked(box.write!).mockImplementation(async (_, name) => {
    written.push("account");
    return { id: "new", name, kind: "file" };
  });
  // A download is a click on a link, which is only noted here by the ending of its file name:
  // "plan.v2.xfdf" gives "download of .xfdf". It has to be a `function`, as the link arrives as
  // `this`.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    written.push(`download of .${this.download.split(".").at(-1)}`);
  });
});
afterEach(async () => {
  liveSessionHooks.savingOf = undefined;
  delete desktopHooks.save;
  // The table leaves "save" as the answer, which would write once more while the drawings are
  // being closed.
  askToSave.mockResolvedValue("discard");
  // Closing one drawing may bring another to the front, so the front is asked for anew each time,
  // until there is none.
  for (let drawing = frontDrawing(); drawing; drawing = frontDrawing()) await close(drawing.id);
});

const PLACE = { space: PERSONAL, parentId: null, mime: "application/pdf" };
/** Other tests that run beside this one keep the drafts of their plans in the same database. */
const token = crypto.randomUUID();
/**
 * The keys are the first column of the table below. Each entry must leave its drawing in front,
 * because the test takes it from there.
 */
const ORIGINS: Record<string, (name: string) => Promise<unknown>> = {
  async disk(name) {
    desktopHooks.save = (within) =>
      runSave(
        frontDrawing()!,
        async (_, announce) => {
          // Nine bytes longer than the plan, so the announced file differs from the one that was
          // opened.
          await announce([plan, new Uint8Array(9)], token);
          written.push("disk");
          return { ok: true };
        },
        within,
      );
    await openBytes(plan.slice(), name, { token });
  },
  async "My documents"(name) {
    await openFromLibrary(await library().addDrawing({ ...PLACE, name }, plan, writeXfdf([])));
  },
  async project(name) {
    const address = "http://sessions.example";
    playInPage(new TestSessionServer(), address);
    setSessionServer(address);
    setProfile({ name: "Ann Lee", email: "ann@site.example" });
    const project = await projectsApi().create("Mill Lane", "Ann Lee");
    // The project has to be known here before a file is added to its space.
    addSharedProject(project);
    await openFromLibrary(await library().addDrawing({ ...PLACE, name, space: project.id }, plan, writeXfdf([])));
  },
  async account(name) {
    hubStore.set({ accounts: [{ id: "box", service: "box", label: "Box", mode: "test", connected: "2026-01-01" }] });
    await openFromAccount("box", null, "7", name);
  },
  async session(name) {
    await openBytes(plan.slice(), name);
    // Any status but "ended" keeps `saveToLibrary` from saving, so the Save command leaves just a
    // download.
    liveSessionHooks.savingOf = () => ({ status: "open", pending: 1, unshared: 0 });
  },
};

/**
 * Cuts the text at the first space with a digit behind it, since times change from run to run:
 * "Saved 10:42" would become "Saved".
 */
const badgeOf = (drawing: Drawing) => {
  const { state, file } = saveState.get();
  const live = liveSessionHooks.savingOf?.(drawing) ?? null;
  const options = { dirty: isUnsaved(drawing), file, name: drawing.name, saveKey: "Ctrl+S", live };
  return saveBadge(state, saveTargetOf(drawing), Date.now(), options).text.replace(/ \d.*/, "");
};
const draw = ({ store }: Drawing, id: string) =>
  store.add(createAnnotation("square", { id, page: 0, box: { x1: 9, y1: 9, x2: 30, y2: 30 }, rotation: 0 }));

interface Promised {
  /** What the header says once the person rests, and where the work is then: a crash takes nothing away that is anywhere. */
  readonly rest: readonly [header: string, ...places: string[]];
  /**
   * Without "draft", even where one remains. The places are in alphabetical order, not in the
   * order of writing.
   */
  readonly save: readonly [header: string, ...places: string[]];
  /** What closes with it unsaved: nothing is asked where the work is safe. */
  readonly close: "asks" | "closes";
  /** Where the answer "Save" puts it. */
  readonly answer: readonly string[];
}

test.each<[string, Promised]>([
  ["disk", { rest: ["Draft kept", "draft"], save: ["Saved", "disk"], close: "asks", answer: ["disk"] }],
  [
    "My documents",
    {
      rest: ["Saved", "library"],
      save: ["Saved", "download of .xfdf", "library"],
      close: "asks",
      answer: ["download of .xfdf", "library"],
    },
  ],
  [
    "project",
    {
      rest: ["Saved", "library"],
      save: ["Saved", "download of .xfdf", "library"],
      close: "asks",
      answer: ["download of .xfdf", "library"],
    },
  ],
  [
    "account",
    { rest: ["Draft kept", "draft"], save: ["Draft kept", "download of .xfdf"], close: "asks", answer: ["account"] },
  ],
  [
    "session",
    { rest: ["Syncing..."], save: ["Syncing...", "download of .xfdf"], close: "asks", answer: ["download of .xfdf"] },
  ],
])(
  "%s: what the header says is so",
  async (origin, promised) => {
    await ORIGINS[origin]!(`${origin} ${token}.pdf`);
    await screen.adapter.settleBackgroundWork("reading");
    const drawing = frontDrawing()!;
    // Waits until the header has settled, then takes what was written since the last call and
    // empties the list. A draft counts only while the drawing is unsaved and the stored text holds
    // markup "a"; one left over after a save is not reported.
    const said = async () => {
      await vi.waitFor(() => expect(badgeOf(drawing)).not.toMatch(/Unsaved|Saving/));
      const { draft } = await draftStorage().read(drawing.drafts[0]?.key ?? "");
      const places = isUnsaved(drawing) && draft?.xfdf.includes('name="a"') ? ["draft"] : [];
      return [badgeOf(drawing), ...written.splice(0).sort(), ...places];
    };
    written = [];
    draw(drawing, "a");
    expect(await said()).toEqual(promised.rest);
    draw(drawing, "b");
    await saveMarkups();
    // The account's drawing is still unsaved after a mere download, so `said` adds "draft" to its
    // places, which the table leaves out here.
    expect((await said()).filter((place) => place !== "draft")).toEqual(promised.save);

    draw(drawing, "c");
    // Also forgets the calls of earlier rows, which would otherwise pass for a question asked in
    // this one.
    askToSave.mockReset();
    askToSave.mockResolvedValue("save");
    await close(drawing.id);
    expect([askToSave.mock.calls.length > 0 ? "asks" : "closes", written.splice(0).sort()]).toEqual([
      promised.close,
      promised.answer,
    ]);
    expect(frontDrawing()).toBeNull();
  },
  120_000,
);

test("markups that come back into a file of the library are saved there without the person", async () => {
  const name = `left ${token}.pdf`;
  const item = await library().addDrawing({ ...PLACE, name }, plan, writeXfdf([]));
  await openFromLibrary(item);
  await screen.adapter.settleBackgroundWork("reading");
  // Read while the drawing is open: the draft is put under this key by hand after the closing.
  const { key } = frontDrawing()!.drafts[0];
  await close(frontDrawing()!.id);
  const left = createAnnotation("square", { id: "left", page: 0, box: { x1: 9, y1: 9, x2: 30, y2: 30 }, rotation: 0 });
  await draftStorage().keep(key, { name, at: Date.now(), seq: 1, xfdf: writeXfdf([left]) });
  written = [];
  // Gathers each text from before the opening on, as a later toast may take the place of the one
  // looked for.
  const told = new Set<string | undefined>();
  appStore.subscribe(() => told.add(appStore.get().toast?.text));
  await openLeftFile(item.id, name);
  await vi.waitFor(() =>
    expect([...told]).toContainEqual(expect.stringMatching(/^Unsaved markups from .* are back\.$/)),
  );
  await vi.waitFor(() => expect([written, isUnsaved(frontDrawing()!)]).toEqual([["library"], false]));
}, 120_000);

test("a file of the library that is left right after a change is saved behind the next, but not what the person gives up", async () => {
  const open = async (name: string) => {
    await ORIGINS["My documents"]!(`${name} ${token}.pdf`);
    await screen.adapter.settleBackgroundWork("reading");
    return frontDrawing()!;
  };
  const [first, second] = [await open("first"), await open("second")];
  written = [];
  draw(second, "a");
  // Leaves the second drawing before it had time to save itself; its save then has to finish
  // without bringing it back to the front.
  await activate(first.id);
  await vi.waitFor(() => expect([written, isUnsaved(second), frontDrawing()]).toEqual([["library"], false, first]));

  draw(first, "unwanted");
  askToSave.mockResolvedValue("discard");
  await close(first.id);
  // Turns run one after the other, so an empty one is through only when those queued before it
  // are. `written` was not emptied, so its single "library" is still the save of the second
  // drawing.
  await inTurn(() => {}); // the save would have begun by now
  expect([written, first.writing]).toEqual([["library"], null]);
}, 120_000);

test("as long as nobody knows better, a file is still where its drafts were made", async () => {
  hubStore.set({ accounts: [{ id: "box", service: "box", label: "Box", mode: "test", connected: "2026-01-01" }] });
  // Fails once, for "unread", which is asked first. A failed look counts as there, and only a file
  // that is really not found counts as gone. "box 7" names the account and the file's id in it.
  const find = vi.spyOn(library(), "find").mockRejectedValueOnce(new Error("the database is torn"));
  const areThere = ["unread", "gone", "box 7"].map((home) => libraryHooks.hasFile!(home));
  expect(await Promise.all(areThere)).toEqual([true, false, true]);
  find.mockRestore();
});
