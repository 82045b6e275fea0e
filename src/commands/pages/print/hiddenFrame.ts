import { focusAgain } from "@app/widgets/view-aids/dialogFocus";
import { PrintedFile } from "./printedPictures";
import { MOST_SHEET_PAGES, printSheetHtml, printSheets } from "./printSheets";

const PICTURE = { dpi: 150, quality: 0.92 } as const;
/** How long a frame stays at least. */
const PATIENCE = 60_000;

/** Tablets often show no PDF within a page: a frame with one prints nothing there. */
export const canPrintPdf = (): boolean => navigator.pdfViewerEnabled;

/**
 * Prints pictures of the pages, each on paper of its own size. False, and nothing printed, when they are too many, or when all
 * have the same size and can be printed as they are.
 */
export async function printOnOwnPaper(bytes: Uint8Array): Promise<boolean> {
  const addresses: string[] = [];
  const revoke = () => {
    for (const address of addresses) URL.revokeObjectURL(address);
  };
  const sheets = await PrintedFile.use(bytes, async (file) => {
    if (file.pageCount > MOST_SHEET_PAGES) return null; // the last ones would be missing
    const found = printSheets(await file.sizes());
    if (!found.mixed && canPrintPdf()) return null;
    const count = found.pageSheet.length;
    await file.draw(count, PICTURE, (picture) => addresses.push(URL.createObjectURL(picture)));
    return found;
  }).catch((error) => {
    revoke();
    throw error;
  });
  if (!sheets) return false;
  const frame = hiddenFrame();
  frame.dataset.printSheets = sheets.sheets.map(({ w, h }) => `${w}x${h}`).join(",");
  frame.srcdoc = printSheetHtml(sheets, addresses);
  printWhenLoaded(frame, revoke);
  return true;
}

export function printPdfInFrame(bytes: Uint8Array): void {
  const address = URL.createObjectURL(new Blob([bytes as BlobPart], { type: "application/pdf" }));
  const frame = hiddenFrame();
  frame.src = address;
  printWhenLoaded(
    frame,
    () => URL.revokeObjectURL(address),
    () => window.open(address, "_blank", "noopener"),
  );
}

function hiddenFrame(): HTMLIFrameElement {
  const frame = document.createElement("iframe");
  frame.title = "Print";
  frame.tabIndex = -1;
  frame.ariaHidden = "true";
  frame.style.cssText = "position:fixed;right:0;bottom:0;width:1px;height:1px;border:0;opacity:0";
  return frame;
}

function printWhenLoaded(frame: HTMLIFrameElement, release: () => void, cannotPrint = () => {}): void {
  frame.addEventListener(
    "load",
    () => {
      const before = document.activeElement;
      try {
        frame.contentWindow!.focus();
        frame.contentWindow!.print();
      } catch {
        cannotPrint();
      }
      // Keys that nobody sees arrive would go nowhere.
      if (document.activeElement === frame) frame.blur();
      if (before instanceof HTMLElement) focusAgain(before);
      removeLater(frame, release);
    },
    { once: true },
  );
  document.body.append(frame);
}

/** The frame is what gets printed: it stays while the printer's dialog may still be open. */
function removeLater(frame: HTMLIFrameElement, release: () => void): void {
  setTimeout(() => {
    if (!document.hasFocus()) {
      removeLater(frame, release);
      return;
    }
    frame.remove();
    release();
  }, PATIENCE);
}
