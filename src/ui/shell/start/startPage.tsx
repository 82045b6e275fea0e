import "@app/widgets/look";
import { fetchWriters } from "@app/adapter/documents/saving/writers";
import { checkEnginePackages } from "@app/adapter/engine/makeAdapter";
import { offerLibrary, openLeftFile } from "@app/collab/library/offerLibrary";
import { offerSessionServer } from "@app/collab/server-sign-in/signInReturn";
import { offerUnsent } from "@app/collab/session/offerUnsent";
import { adoptSiteServer } from "@app/collab/siteServer";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { bringBackSet } from "@app/commands/drawing-set/open-set/keptSet";
import { takeUpLastTool } from "@app/commands/tool-choice/chooseTool";
import { downloadBlob } from "@app/drawings/exporting/downloads";
import { countHiddenMarkups } from "@app/drawings/exporting/hiddenMarkups";
import { copyOfOpenPdf } from "@app/drawings/exporting/pdfCopies";
import { saveMarkupsAsXfdf } from "@app/drawings/exporting/saveMarkups";
import { bringBackLostDrawings } from "@app/drawings/lostDrawings";
import { hasLostDrawings } from "@app/drawings/lostNames";
import { openBytes } from "@app/drawings/opening/openBytes";
import { openPdfUrl } from "@app/drawings/opening/openUrl";
import { installSaveWatch } from "@app/drawings/save-state/saveWatch";
import { offerCertificateOpening } from "@app/forms/signing-client/certificateOpening";
import { offerFilterCount } from "@app/markuplist/outputs/filteredOut";
import { keepMeasureQuestions } from "@app/measure/calibration/waitingQuestions";
import { offerSpaceSummaries } from "@app/measure/spaces/summaries";
import { fileNameOfUrl } from "@app/state/app-store/drawingNames";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { hiddenMarkupHooks, libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { type PageActions, setPageActions } from "@app/state/engine-access/pageActions";
import { awaitFirstDrawing } from "@app/state/firstDrawing";
import { startAccessibility } from "@app/state/interface-options/interfaceOptions";
import { tellOfToolsKeptAside } from "@app/state/savedToolsNotice";
import { startTheme } from "@app/state/theme/themeStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { offerSymbolGlyphs } from "@app/toolchest/symbolCaptions";
import { firstPictureShown, putPictureFirst } from "@app/widgets/late-views/firstPicture";
import { fetchViewsWhenIdle } from "@app/widgets/late-views/later";
import { installDialogFocusReturn } from "@app/widgets/view-aids/dialogFocus";
import { installRovingTabIndex } from "@app/widgets/view-aids/rovingTabIndex";
import { wait } from "@quorvel/core/events/wait";
import { createRoot } from "react-dom/client";
import { installProfileColumns } from "../../settings/profiles/profileStore";
import { keepFieldsWhileAway } from "../accessibility/fieldsWhileAway";
import { installFocusKeeper } from "../accessibility/focusKeeper";
import { installKeyboardDrawing } from "../accessibility/keyboardDrawing";
import { installLiveRegion } from "../accessibility/liveRegion";
import { installPageGroupLabels } from "../accessibility/pageGroupLabels";
import { installSkipLink } from "../accessibility/skipLink";
import { AppShell } from "../frame/AppShell";
import { CommentsPanel, HubRoot, LeftSidePanel, RemoteSigningPage, SearchPanel } from "../frame/slots";
import { loadFontFaces, registerFontFaces } from "./fontFaces";
import { registerServiceWorker } from "./registerServiceWorker";
import { servedDrawing } from "./servedDrawing";
import { signTokenFromUrl } from "./signToken";

/** Drawings that the application itself hands over take no other one's place. */
function offerPageActions(): void {
  const openNext: PageActions["openBytes"] = (bytes, name, options) =>
    openBytes(bytes, name, { ...options, isQueued: true });
  setPageActions({ copyOfOpenPdf, downloadBlob, goTo, openBytes: openNext });
  hiddenMarkupHooks.askXfdf = () => {
    if (countHiddenMarkups() > 0) openFileToolDialog({ kind: "xfdf" });
    else void saveMarkupsAsXfdf(false);
  };
}

/** What works for the whole page, for as long as it lives; started in this order. */
const PAGE_SERVICES: readonly (() => unknown)[] = [
  tellOfToolsKeptAside,
  ...[
    offerPageActions,
    offerSpaceSummaries,
    offerFilterCount,
    installSaveWatch,
    installDialogFocusReturn,
    installProfileColumns,
  ],
  ...[installSkipLink, installLiveRegion, installKeyboardDrawing, installRovingTabIndex, installPageGroupLabels],
  installFocusKeeper,
  ...[keepFieldsWhileAway, keepMeasureQuestions],
  ...[offerSymbolGlyphs, offerCertificateOpening, offerSessionServer, registerServiceWorker],
];

/** Makes the page what its address says: a signing link shows the drawing to be signed, any other the application. */
export function startPage(): void {
  startTheme();
  startAccessibility();
  const token = signTokenFromUrl();
  if (token) createRoot(document.getElementById("root")!).render(<RemoteSigningPage token={token} />);
  else startApp();
}

/** The first picture waits neither for the fonts nor for the engine. */
export function startApp(): void {
  registerFontFaces();
  for (const start of PAGE_SERVICES) start();
  const opening = openFirstDrawings(checkEnginePackages());
  opening.catch((error) => console.error("The engine could not be started:", error));
  putPictureFirst(opening);
  expectFirstDrawing(opening);
  void firstPictureShown().then(() => loadFontFaces()); // sixteen files, for which all others would have to wait
  void firstPictureShown().then(fetchEngineRest);
  libraryHooks.openFile = openLeftFile;
  libraryHooks.coming = firstPictureShown().then(offerLibrary);
  void firstPictureShown().then(adoptSiteServer);
  void Promise.all([opening, firstPictureShown()])
    .then(bringBackSet)
    .catch((error) => console.warn("The drawing set could not be brought back:", error));
  void firstPictureShown()
    .then(offerUnsent)
    .catch(() => {}); // a browser without a database keeps nothing
  void firstPictureShown().then(() => fetchViewsWhenIdle([LeftSidePanel, CommentsPanel, SearchPanel, HubRoot]));
  takeUpLastTool(); // the first frame shows it already
  createRoot(document.getElementById("root")!).render(<AppShell />);
}

/** The shell tells the person when it can't read its drawing, but not the page. */
const MOST_SHELL_MS = 5000;

function expectFirstDrawing(opening: Promise<unknown>): void {
  const desktop = window.quorvelDesktop;
  const isOnItsWay = desktop ? desktop.opensDrawing : servedDrawing() !== null || hasLostDrawings();
  if (!isOnItsWay) return;
  awaitFirstDrawing(desktop ? wait(MOST_SHELL_MS) : opening);
}

/** What reads and writes the markups of files has to be there when it is needed, whatever becomes of the server. */
async function fetchEngineRest(): Promise<void> {
  const parts = [fetchWriters(), import("@quorvel/annotations/pdf/reading")];
  await Promise.all(parts).catch(() => {}); // whoever needs them asks again, and tells what is wrong
}

/** Those that the desktop shell has. In a browser those that this window had before, and the one that is served. */
async function openFirstDrawings(engine: Promise<void>): Promise<void> {
  const desktop = window.quorvelDesktop;
  if (desktop) {
    await (await import("@app/desktop/host/wireDesktop")).wireDesktop(desktop, engine);
    return;
  }
  await engine;
  await bringBackLostDrawings(openLeftFile);
  const served = servedDrawing();
  const isBack = served && viewerStore.get().tabs.tabs.some(({ name }) => name === fileNameOfUrl(new URL(served)));
  if (served && !isBack) await openPdfUrl(served);
  currentAdapter().dropFirstBytes();
}
