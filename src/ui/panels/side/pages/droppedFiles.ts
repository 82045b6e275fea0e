/*
 * Splits dropped files into PDFs and the rest. The PDFs go on to be inserted, along with a message
 * for each refused file; without a single PDF, an error toast is shown instead.
 */
import { insertFiles } from "@app/commands/pages/insert-replace-extract/inserting";
import { isPdfFile } from "@app/model/pdfFiles";
import { shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Puts every page of the dropped files before a page. */
export function insertFilesAt(files: readonly File[], at: PageNumber): void {
  const pdfs = files.filter(isPdfFile);
  const others = files.filter((file) => !isPdfFile(file)).map(({ name }) => `${shortenName(name)} is not a PDF`);
  // Not awaited, so the caller goes on before the insertion ends.
  if (pdfs.length > 0) void insertFiles(pdfs, at, others);
  else showToast("Only PDF files can be dropped here.", "error");
}
