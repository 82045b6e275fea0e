/*
 * Turns a web address into a PDF through the desktop bridge and puts its pages into the app.
 * webPageToPdf prints, checks the reply, stamps title and source into the file and picks a name;
 * addWebPage wraps it with the permission check and then opens or inserts the result. Expected
 * failures travel as sentences to show, not as exceptions.
 */
import { insertFromFile } from "@app/commands/pages/insert-replace-extract/inserting";
import { readSource } from "@app/commands/pages/insert-replace-extract/readSources";
import { openNewFile } from "@app/drawings/opening/openBytes";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { WebPageRequest } from "@quorvel/core/bridge/shell";
import { PDFDict, PDFName, textString } from "@quorvel/pdf/library/pdfLibrary";
import type { WebPageTarget } from "./openWebPageDialog";

/**
 * 64 MiB, that is 64 × 1024 × 1024. A file of exactly this size still passes.
 */
export const WEB_PAGE_MAX_BYTES = 67_108_864;
const MAX_NAME = 60;
const UNREAD = "The page could not be read.";

type WebPagePdf = { readonly bytes: Uint8Array; readonly name: string } | { readonly error: string };

/** Has the desktop print a web page, and notes in the file where it is from. */
export async function webPageToPdf(request: WebPageRequest): Promise<WebPagePdf> {
  try {
    const reply = await window.quorvelDesktop?.printWebPage(request);
    // Covers a missing bridge as well as a refusal. An empty message also falls back to the
    // general sentence.
    if (!reply?.ok) return { error: reply?.error || UNREAD };
    const { bytes, title } = reply;
    if (!(bytes instanceof Uint8Array) || bytes.length > WEB_PAGE_MAX_BYTES) return { error: UNREAD };
    // Throws on an address that can't be parsed, which the catch below turns into the general
    // sentence.
    const { hostname } = new URL(request.url);
    const shownTitle = title.trim() || hostname || "web page";
    return { bytes: await withSource(bytes, shownTitle, request.url), name: fileName(shownTitle, hostname) };
  } catch (error) {
    console.error("Reading a web page:", error);
    return { error: UNREAD };
  }
}

async function withSource(bytes: Uint8Array, title: string, address: string): Promise<Uint8Array> {
  const { loadPdf, savePdf } = await import("@quorvel/editing/pages/frame/loadAndSavePdf");
  const document = await loadPdf(bytes);
  document.setTitle(title);
  document.setSubject(address);
  const { context } = document;
  // Has to follow the two setters: they create the Info dictionary where the file has none, and
  // this typed lookup would throw without it.
  context.lookup(context.trailerInfo.Info, PDFDict).set(PDFName.of("SourceURL"), textString(address));
  return savePdf(document);
}

function fileName(title: string, hostname: string): string {
  const words = title.replace(/[\\/:*?"<>|\p{Cc}]/gu, " ").replace(/\s+/g, " ");
  // Spreading cuts by code points, so no surrogate pair is split at 60. The second trim drops a
  // space left at the cut. A title of "???" leaves nothing, and the host name is used.
  return `${[...words.trim()].slice(0, MAX_NAME).join("").trim() || hostname}.pdf`;
}

/** Null on success, else a sentence. Once the signal is aborted, no drawing is opened or changed any more. */
export async function addWebPage(
  target: WebPageTarget,
  request: WebPageRequest,
  signal?: AbortSignal,
): Promise<string | null> {
  const drawing = frontDrawing();
  if (sessionRefuses("saveCopy", drawing)) return "Not allowed in this session.";
  const page = await webPageToPdf(request);
  // Null here means dropped, not done; a caller with a signal must check it before taking null as
  // success.
  if (signal?.aborted) return null;
  if ("error" in page) return page.error;
  const { bytes, name } = page;
  if (target.mode === "create") {
    if (!(await openNewFile(bytes, name))) return "The new drawing could not be opened.";
    showToast(`Created ${name}`);
    return null;
  }
  const source = await readSource(new File([bytes as BlobPart], name, { type: "application/pdf" })).catch(() => null);
  if (signal?.aborted) return null;
  if (!source) return "The pages could not be inserted.";
  const pages = Array.from({ length: source.pageCount }, (_, index) => index + 1);
  // Page numbers count from 1, so `after` 1 inserts at 2, and the default 0 at the very front.
  const isDone = await insertFromFile(source, pages, target.after + 1, { of: drawing });
  return isDone ? null : "The pages could not be inserted.";
}
