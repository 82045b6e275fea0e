/*
 * Builds the table of what can be done with files and whole drawings: opening, sets, sessions,
 * saving, exporting, printing, signing and closing. Most entries pass straight on to a function
 * elsewhere or open a dialog. The few with conditions of their own have a function below the
 * table, which looks at the drawing's phase or at a hook before acting. Hooks let other parts of
 * the program take over a step, and a default does the work while none is installed.
 */
import { openAsSet, openSetFilePicker } from "@app/commands/drawing-set/open-set/picking";
import { saveSetFile, saveSetFiles } from "@app/commands/drawing-set/open-set/saveSetFiles";
import { downloadWithMarkups } from "@app/drawings/exporting/pdfCopies";
import { saveMarkups, saveMarkupsAsXfdf } from "@app/drawings/exporting/saveMarkups";
import {
  downloadMarkupsCsv,
  downloadMarkupsSummary,
  downloadMeasurementSummary,
} from "@app/drawings/exporting/summaries";
import { closeOpenDrawing } from "@app/drawings/opening/closeDrawing";
import { openPdfDialog } from "@app/drawings/opening/openFiles";
import { openPdfUrl } from "@app/drawings/opening/openUrl";
import { openSign } from "@app/forms/signing-client/signaturesState";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { desktopHooks, hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { openHubDialog } from "@app/state/hubStore";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { showRightPanel } from "@app/state/sidePanels";
import { FIRST_IN_DIALOG, typeAhead } from "@app/state/typeAhead";
import type { ShellAction } from "@quorvel/core/bridge/menuCommands";
import { barDialog, pickXfdf } from "../menu-bar/barDialogs";
import type { CommandTable } from "./command";

/**
 * A relative address, which a browser resolves against the page's own address and not against the
 * root of the site.
 */
const SAMPLE_PLAN = "samples/sample-plan.pdf";

/**
 * In a plain browser window.quorvelDesktop is absent; the optional chaining then makes this do
 * nothing and return undefined.
 */
export const askShell = (action: ShellAction) => window.quorvelDesktop?.shell(action);

/** What is done with files, and with drawings as a whole. */
export const fileCommands = {
  open: {
    menu: "&Open...",
    shortcut: { label: "Open a PDF", group: "File", keys: ["Ctrl+O"] },
    run: () => openPdfDialog(),
  },
  openSample: { menu: "Open the sa&mple plan", run: () => openPdfUrl(SAMPLE_PLAN) },
  openSet: { menu: "Open as a s&et...", run: openAsSet },
  openSetFile: { menu: "Open set &file...", run: openSetFilePicker },
  saveSetFile: { menu: "Save set file", needs: ["set"], run: saveSetFile },
  saveSetMembers: { menu: "Save the set's changed files", needs: ["set"], run: saveSetFiles },

  startSession: { menu: "&Start session...", run: () => openHubDialog("create-session") },
  joinSession: { menu: "&Join session...", run: () => openHubDialog("join-session") },

  save: {
    menu: "&Save",
    // The window writes the file itself.
    shortcut: { label: "Save markups as XFDF", inWindow: "Save", group: "File", keys: ["Ctrl+S"] },
    needs: ["copying"],
    // Save and Save as share saveMarkups and differ only in its first argument. The arrow keeps a
    // menu state given to run from landing in that place.
    run: () => saveMarkups(),
  },
  saveAs: {
    menu: "Save &as...",
    shortcut: { label: "Save as", group: "File", keys: ["Ctrl+Shift+S"] },
    needs: ["copying"],
    run: () => saveMarkups(true),
  },
  loadXfdf: { menu: "&Load markups (XFDF)...", needs: ["drawing"], run: pickXfdf },
  importTakeoff: {
    menu: "Import takeoff &quantities (PlanSwift, OST)...",
    needs: ["drawing"],
    run: () => barDialog.show("importTakeoff"),
  },
  saveXfdf: { menu: "Save markups (&XFDF)", needs: ["copying"], run: saveXfdf },
  downloadPdf: {
    menu: "&Download PDF with markups",
    needs: ["copying"],
    run: downloadWithMarkups,
  },
  exportCsv: { menu: "Export markups as &CSV", needs: ["drawing"], run: downloadMarkupsCsv },
  exportSummary: {
    menu: "Export measurement s&ummary",
    needs: ["drawing"],
    run: downloadMeasurementSummary,
  },
  markupsSummaryPdf: {
    menu: "Mar&kups summary (PDF)",
    needs: ["copying"],
    run: downloadMarkupsSummary,
  },

  print: {
    menu: "&Print...",
    shortcut: { label: "Print", group: "File", keys: ["Ctrl+P"] },
    needs: ["printing"],
    run: openPrintDialog,
  },
  docProps: { menu: "Document propert&ies...", needs: ["drawing"], run: () => barDialog.show("docProps") },
  destinations: { menu: "Destinatio&ns...", needs: ["drawing"], run: () => barDialog.show("destinations") },
  signatures: { menu: "Si&gnatures", needs: ["sheet"], run: showSignatures },
  signDigitally: { menu: "&Sign digitally...", needs: ["copying", "whole"], run: () => openSign() },

  closeDoc: {
    menu: "&Close drawing",
    shortcut: { label: "Close drawing", group: "File", keys: ["Ctrl+W"] },
    needs: ["anyDrawing"],
    run: closeDrawing,
  },
  exit: { menu: "E&xit", shortcut: { label: "Exit", group: "File", keys: ["Ctrl+Q"] }, run: exit },
} satisfies CommandTable;

/**
 * Opens the panel first and then directs typing to its heading. The selector relies on the panel's
 * aria-label being "Signatures".
 */
function showSignatures(): void {
  showRightPanel("signatures");
  typeAhead('.panel[aria-label="Signatures"] h2');
}

/** Asks first whether hidden markups are to go in, once there is somebody to ask. */
function saveXfdf(): unknown {
  // While no hook is installed nobody can be asked, so the answer is fixed to false and the export
  // starts at once.
  return hiddenMarkupHooks.askXfdf ? hiddenMarkupHooks.askXfdf() : saveMarkupsAsXfdf(false);
}

function openPrintDialog(): void {
  // Repeats what the "printing" need tests, because runNow does not ask whyNot and print has no
  // "sheet" need. With a drawing still loading, or a session that refuses printing, no dialog
  // opens.
  if (appStore.get().doc.phase !== "ready" || sessionRefuses("print")) return;
  // One update both opens the dialog and closes the page panel's menu, so the two are not left
  // open together. The empty list names no pages.
  pagePanelStore.set({ dialog: { kind: "print", pages: [] }, menu: null });
  // Only after the dialog is set in the store, as the target lies inside it.
  typeAhead(FIRST_IN_DIALOG);
}

/**
 * Takes any phase but "empty", in line with the "anyDrawing" need, so a drawing that is still on
 * its way can be closed as well.
 */
async function closeDrawing(): Promise<void> {
  // An installed desktop hook replaces closeOpenDrawing altogether; the two do not both run. The
  // hook is called as a bare function, without desktopHooks as its "this", so it must not depend
  // on that.
  if (appStore.get().doc.phase !== "empty") await (desktopHooks.closeDrawing ?? closeOpenDrawing)();
}

/** The shell asks about what is unsaved: a half-drawn shape has to be among it. */
function exit(): void {
  // Has to stand before the request to quit, or the shell could ask about unsaved work before the
  // shape counts as part of it.
  callEngine("Finishing the shape", (adapter) => adapter.finishHalfDrawn());
  askShell("quit");
}
