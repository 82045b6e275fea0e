import { showsDrawing } from "@app/model/hub/routes";
import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { bumpHubVersion, hubStore, navigateHub } from "@app/state/hubStore";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { fetchServiceSettings } from "../../cloud/serviceCatalogue";
import { oneAtATime } from "../../oneAtATime";
import { onSignInChange } from "../../server-sign-in/signIns";
import { CombinedLibraryBackend } from "../shared-spaces/CombinedLibraryBackend";
import { ProjectSpaceBackend } from "../shared-spaces/ProjectSpaceBackend";
import {
  isShared,
  mayHaveSharedProjects,
  projectsApi,
  refreshSharedProjects,
  sharedProjectIds,
} from "../shared-spaces/sharedProjects";
import { letGoOfDeletedFiles } from "./deletedFiles";
import { IndexedDbBackend } from "./indexedDbBackend";
import { areAwaited, layMarkups, scalesAwaited } from "./keptMarkups";
import { type InOrder, Library } from "./library";
import { libraryFileOf } from "./libraryFiles";
import type { LocalBackend } from "./libraryItems";
import { readLists } from "./libraryLists";
import { MemoryBackend } from "./memoryBackend";
import { library, setOpenedLibrary } from "./opened";
import { fileComingTo } from "./openingDrawings";
import { originOf, recordOrigin } from "./origins";
import { followOthersMarkups } from "./othersMarkups";
import { isAccountBehind, keepInLibrary, keepLeft, saveBack, saveToLibrary } from "./savingDrawings";
import { fileBehind, standInFor } from "./standIns";

let opening: Promise<void> | null = null;

/** Opens the library, once; later calls wait for the same. Then the hub's state has its lists, and is `ready`. */
export function openLibrary(): Promise<void> {
  opening ??= open().catch((error) => {
    opening = null;
    throw error;
  });
  return opening;
}

async function open(): Promise<void> {
  const settings = fetchServiceSettings();
  const store = await openStore();
  const shared = new ProjectSpaceBackend(projectsApi, sharedProjectIds);
  const backend = new CombinedLibraryBackend(store, shared, isShared);
  const announce = followOthers();
  const onChange = () => {
    tellViews();
    announce();
    noteDeleted();
  };
  setOpenedLibrary({ library: new Library(backend, { newId, inOrder, onChange }), store, announce });
  await readLists();
  hubStore.set({ memoryOnly: store instanceof MemoryBackend });
  leaveHubForDrawings();
  followOtherComputers();
  fillHooks();
  hubStore.set({ config: await settings, ready: true }); // a slow network keeps no drawing from being saved
  onSignInChange(() => void refreshSharedProjects());
  if (mayHaveSharedProjects()) void refreshSharedProjects();
}

async function openStore(): Promise<LocalBackend> {
  const database = new IndexedDbBackend();
  try {
    await database.open();
  } catch (error) {
    console.warn("The library lasts only until the page is closed:", error);
    return new MemoryBackend();
  }
  globalThis.navigator?.storage?.persist?.().catch(() => {}); // it may be asked, and may say no
  return database;
}

/** Other windows wait, too. People on other computers don't, so that nothing here waits for a session server. */
const inOrder: InOrder = (space, work) => (isShared(space) ? work() : oneAtATime(`quorvel-library ${space}`, work));

/** While many files are added, the views follow at this pace. */
const BETWEEN_VIEWS_MS = 400;

let resting: ReturnType<typeof setTimeout> | null = null;
let hasMore = false;

/** Has the views read the library again: at once, but not after each of many changes. */
function tellViews(): void {
  hasMore = resting !== null;
  if (hasMore) return;
  bumpHubVersion();
  resting = setTimeout(() => {
    resting = null;
    if (hasMore) tellViews();
  }, BETWEEN_VIEWS_MS);
}

/** Windows tell each other of changes. Gives the function that does. */
function followOthers(): () => void {
  if (typeof BroadcastChannel === "undefined") return () => {};
  const channel = new BroadcastChannel("quorvel-library");
  channel.onmessage = () => {
    readLists()
      .then(tellViews)
      .catch((error) => console.warn("The library's lists could not be read again:", error));
    followMarkups();
    noteDeleted();
  };
  onOtherDrawing(followMarkups);
  return () => channel.postMessage(null);
}

/** How often the drawing in front gets what people on other computers have saved: nobody tells of it. */
const OTHERS_MS = 20_000;

function followOtherComputers(): void {
  const look = () => {
    const origin = originOf(frontDrawing());
    const isShownShared =
      origin?.kind === "library" && isShared(origin.space) && document.visibilityState === "visible";
    if (!isShownShared) return;
    followMarkups();
    void refreshSharedProjects(); // with what the person may do there by now
  };
  globalThis.document?.addEventListener("visibilitychange", look);
  if (globalThis.document) setInterval(look, OTHERS_MS);
}

function noteDeleted(): void {
  letGoOfDeletedFiles().catch((error) => console.warn("The files of open drawings could not be looked for:", error));
}

function followMarkups(): void {
  followOthersMarkups(frontDrawing()).catch((error) => console.warn("Others' markups could not be read:", error));
}

/** Whatever starts to open a drawing while the hub is shown, the person wants to see it. */
function leaveHubForDrawings(): void {
  let before = appStore.get().doc;
  appStore.subscribe(() => {
    const { doc } = appStore.get();
    const isNew = doc.phase === "loading" && (before.phase !== "loading" || before.name !== doc.name);
    before = doc;
    if (isNew && !showsDrawing(hubStore.get().route)) navigateHub({ view: "viewer" });
  });
}

/** `home` is the id of a file here or, behind the account's, in an account: as far as anybody knows it is still there. */
async function hasFile(home: string): Promise<boolean> {
  const isInAccount = hubStore.get().accounts.some(({ id }) => home.startsWith(`${id} `));
  return (
    isInAccount ||
    (await library()
      .find(home)
      .catch(() => true)) !== null
  );
}

function fillHooks(): void {
  const frontOrigin = () => originOf(frontDrawing());
  libraryHooks.fromLibrary = () => frontOrigin()?.kind === "library";
  libraryHooks.fileOf = (drawing) => libraryFileOf(drawing)?.id ?? fileComingTo(drawing) ?? fileBehind(drawing);
  libraryHooks.hasFile = hasFile;
  libraryHooks.standInFor = standInFor;
  libraryHooks.accountOf = (drawing) => {
    const origin = originOf(drawing);
    return origin?.kind === "account" ? origin : null;
  };
  libraryHooks.cameFrom = recordOrigin;
  libraryHooks.savePlace = () => {
    const origin = frontOrigin();
    if (origin?.kind === "library") return "the library";
    if (origin?.kind !== "account") return null;
    return hubStore.get().accounts.find(({ id }) => id === origin.account)?.label ?? null;
  };
  libraryHooks.keepsMarkups = ({ id }) => areAwaited(id);
  libraryHooks.comingScales = scalesAwaited;
  libraryHooks.layMarkups = layMarkups;
  libraryHooks.toLibrary = saveToLibrary;
  libraryHooks.saveBack = keepInLibrary;
  libraryHooks.saveLeft = keepLeft;
  libraryHooks.toPlace = saveBack;
  libraryHooks.isPlaceBehind = isAccountBehind;
}
