import { showToast } from "@app/state/app-store";
import { isOffered } from "@app/state/isOffered";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** src/commands/pages: puts every page of the files before a page. */
const insertFiles: (files: readonly File[], at: PageNumber) => Promise<boolean> = notBuilt;

/** Null while pages can't be taken out of other files. */
export const insertFilesAt = isOffered("page:insertFile") ? insertPdfs : null;

function insertPdfs(files: readonly File[], at: PageNumber): void {
  const pdfs = files.filter(({ name, type }) => /\.pdf$/i.test(name) || type === "application/pdf");
  if (pdfs.length > 0) void insertFiles(pdfs, at);
  else showToast("Only PDF files can be dropped here.", "error");
}
