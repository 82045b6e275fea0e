/*
 * Takes the person to where a link leads: a web address, a named action, a page of this drawing or
 * a page of another file. `followLink` picks the way by the target's kind, and each way either
 * moves the view, opens a dialog through the viewer store or explains in a toast why it can't.
 * Link targets count pages from 0 while `goTo` and the app store count from 1, so each way adds 1
 * when it goes. Other files are sought in the drawing set first, then beside the drawing and among
 * the open tabs.
 */
import { followBeside } from "@app/commands/drawing-set/fileLinks";
import { followSetLink } from "@app/commands/drawing-set/open-set/visiting";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { isSetPdfPath } from "@app/model/drawing-set/set-file/setPaths";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { checkLinkAddress } from "@quorvel/core/links/linkAddress";
import type { LinkRecord, LinkTarget } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { namedPageTarget } from "@quorvel/viewer/navigation/linkTargets";

/** Goes where a link leads. A dead end is told, and changes nothing. */
export function followLink({ target }: Pick<LinkRecord, "target">): void {
  if (appStore.get().doc.phase !== "ready") return;
  if (target.kind === "uri") followWebLink(target.uri);
  else if (target.kind === "named") followNamed(target.name);
  else if (target.kind === "remote") followRemoteTarget(target.file, target.page);
  else followPage(target);
}

function followWebLink(uri: string): void {
  // With confirmation on, nothing is opened yet: the address is put in the store for the dialog,
  // and the hover hint is cleared.
  if (viewerStore.get().settings.confirmWebLinks) viewerStore.set({ linkConfirm: { uri }, linkHover: null });
  else openWebLink(uri);
}

/** Addresses come from drawings and are checked again here, whoever asks. */
export function openWebLink(address: string): void {
  const check = checkLinkAddress(address);
  // Opens `check.uri`, the form that the check gave back, not the address as it came in.
  if (check.ok) window.open(check.uri, "_blank", "noopener,noreferrer");
  else showToast(`That link was not opened: ${check.reason}.`, "error");
}

function followNamed(name: string): void {
  const { page, doc } = appStore.get();
  // On page 3 of 10 this passes 2; an answer of 3 then goes to page 4. Null means that the name
  // isn't supported.
  const target = namedPageTarget(name, page - 1, doc.pages.length);
  if (target === null) showToast(`That link runs "${name}", which this viewer does not do.`, "error");
  else goTo(target + 1);
}

function followPage({ page, at }: Extract<LinkTarget, { kind: "page" }>): void {
  if (!isPageOfDrawing(page)) {
    showToast("That link points at a page this drawing does not have.", "error");
    return;
  }
  // A point needs both coordinates, otherwise the link leads to the page as a whole. Comparing
  // with null keeps 0 as a real coordinate.
  if (!at || at.x === null || at.y === null) {
    goTo(page + 1);
    return;
  }
  callEngine("Going to the page", (adapter) => adapter.goToPoint(page + 1, at.x, at.y));
  // This way doesn't pass through `goTo`, so the current page is recorded here.
  appStore.set({ page: page + 1 });
}

/** Goes to a page of another file: of the set that the drawing belongs to, else of one that is open. */
export function followRemoteTarget(fileName: string, page: PageIndex = 0): void {
  // A true answer means that the set has taken the link over. Otherwise the search goes on
  // unawaited, so its failures are caught and reported here.
  if (!followSetLink(fileName, page)) {
    followLinkToTab(fileName, page).catch((error) => reportEngineFailure("Following the link", error));
  }
}

async function followLinkToTab(file: string, page: PageIndex): Promise<void> {
  // Names are compared without regard to case: "Plan.PDF" finds the tab "plan.pdf".
  const tab = viewerStore.get().tabs.tabs.find(({ name }) => name.toLowerCase() === file.toLowerCase());
  if (!tab) {
    // Without a matching tab, a plausible PDF path with a whole page number from 0 up is handed to
    // the file link dialog; anything else ends in a toast.
    const isFile = isSetPdfPath(file) && Number.isInteger(page) && page >= 0;
    if (isFile) viewerStore.set({ fileLink: { file, page, missing: false } });
    else showToast("That link names a file this viewer does not open.", "error");
    return;
  }
  // Has to come before the tab is activated, since an open tab may have the same name but belong
  // to another issue.
  if (await followBeside({ file, page, missing: false })) return;
  if (!(await activate(tab.id))) return; // the page shows why
  if (viewerStore.get().tabs.active !== tab.id) return; // the person went elsewhere meanwhile
  // Checked only after activation, because it looks at the document that is in front at that
  // moment.
  if (isPageOfDrawing(page)) goTo(page + 1);
  else showToast(`${file} has no page ${page + 1}.`, "error");
}

function isPageOfDrawing(page: PageIndex): boolean {
  const { doc } = appStore.get();
  // Rejects fractions and negative numbers too; of 5 pages, 0 to 4 pass.
  return doc.phase === "ready" && Number.isInteger(page) && page >= 0 && page < doc.pages.length;
}
